-- How the work of a session has ended, until somebody looks: "error" or "completed".
ALTER TABLE sessions ADD COLUMN unseen_end TEXT;
