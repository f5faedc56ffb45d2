ALTER TABLE tasks ADD COLUMN pull_request integer;
--> statement-breakpoint
ALTER TABLE tasks ADD COLUMN is_strangers integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
-- Folders that the program has marked as trusted in an agent's own settings.
CREATE TABLE trusted_folders (
  machine text NOT NULL,
  folder text NOT NULL,
  PRIMARY KEY (machine, folder)
);
