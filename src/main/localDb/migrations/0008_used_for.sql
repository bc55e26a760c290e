-- For which other device, or whose guest, a model has worked here. Null: for this computer.
ALTER TABLE spending ADD COLUMN used_for TEXT;
