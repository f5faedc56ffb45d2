-- An agent has other settings for each account. They are in the home folder where this is empty.
ALTER TABLE trusted_folders RENAME TO former_trusted_folders;
--> statement-breakpoint
CREATE TABLE trusted_folders (
  machine text NOT NULL,
  folder text NOT NULL,
  settings_folder text DEFAULT '' NOT NULL,
  PRIMARY KEY (machine, folder, settings_folder)
);
--> statement-breakpoint
INSERT INTO trusted_folders (machine, folder) SELECT machine, folder FROM former_trusted_folders;
--> statement-breakpoint
DROP TABLE former_trusted_folders;
