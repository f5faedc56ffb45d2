CREATE TABLE project_tags (
  project_id text NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  tag text NOT NULL,
  PRIMARY KEY (project_id, tag)
);
--> statement-breakpoint
CREATE INDEX idx_project_tags_project_id ON project_tags (project_id);
--> statement-breakpoint
CREATE INDEX idx_project_tags_tag ON project_tags (tag);
--> statement-breakpoint
ALTER TABLE projects ADD description text;
--> statement-breakpoint
ALTER TABLE projects ADD logo text;
