CREATE TABLE worktree_directories (
  project_id text NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  directory text NOT NULL,
  PRIMARY KEY (project_id, directory)
);
