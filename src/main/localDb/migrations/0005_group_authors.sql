-- People in a group can share a name.
ALTER TABLE hook_group_messages ADD COLUMN author_id TEXT;
