-- Sessions to which the user has given full access in a chat, and in which one. It ends with that mode, whoever changes it.
CREATE TABLE im_full_access (
  session_id TEXT PRIMARY KEY NOT NULL,
  channel TEXT NOT NULL,
  bot_context_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  scope_key TEXT NOT NULL DEFAULT ''
);

CREATE TRIGGER im_full_access_end AFTER UPDATE OF permission_mode ON sessions
  WHEN NEW.permission_mode <> 'bypassPermissions' BEGIN
  DELETE FROM im_full_access WHERE session_id = NEW.id;
END;
