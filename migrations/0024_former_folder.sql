ALTER TABLE tasks ADD COLUMN former_folder text;
