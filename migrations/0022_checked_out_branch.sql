ALTER TABLE tasks ADD COLUMN checked_out_branch text;
