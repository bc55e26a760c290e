-- Files stay with the service until their message goes to a session, so nothing was ever kept here.
DROP TABLE wechat_file_attachments;
