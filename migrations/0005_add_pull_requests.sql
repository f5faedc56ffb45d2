DROP TABLE tasks_pull_requests;
--> statement-breakpoint
DROP TABLE project_pull_requests;
--> statement-breakpoint
DROP TABLE pull_request_assignees;
--> statement-breakpoint
DROP TABLE pull_request_labels;
--> statement-breakpoint
DROP TABLE pull_requests;
--> statement-breakpoint
CREATE TABLE pull_request_users (
  user_id text PRIMARY KEY NOT NULL,
  user_name text NOT NULL,
  display_name text,
  avatar_url text,
  url text,
  user_updated_at text,
  user_created_at text
);
--> statement-breakpoint
CREATE TABLE pull_requests (
  url text PRIMARY KEY NOT NULL,
  provider text DEFAULT 'github' NOT NULL,
  repository_url text NOT NULL,
  base_ref_name text NOT NULL,
  base_ref_oid text NOT NULL,
  head_repository_url text NOT NULL,
  head_ref_name text NOT NULL,
  head_ref_oid text NOT NULL,
  identifier text,
  title text NOT NULL,
  description text,
  status text DEFAULT 'open' NOT NULL,
  is_draft integer,
  author_user_id text REFERENCES pull_request_users (user_id) ON DELETE SET NULL,
  additions integer,
  deletions integer,
  changed_files integer,
  commit_count integer,
  mergeable_status text,
  merge_state_status text,
  review_decision text,
  pull_request_created_at text DEFAULT CURRENT_TIMESTAMP NOT NULL,
  pull_request_updated_at text DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX idx_pull_requests_url ON pull_requests (url);
--> statement-breakpoint
CREATE INDEX idx_pull_requests_repository_url ON pull_requests (repository_url);
--> statement-breakpoint
CREATE INDEX idx_pull_requests_head_repository_url ON pull_requests (head_repository_url);
--> statement-breakpoint
CREATE INDEX idx_pull_requests_head_ref_name ON pull_requests (head_ref_name);
--> statement-breakpoint
CREATE TABLE pull_request_labels (
  pull_request_id text NOT NULL REFERENCES pull_requests (url) ON DELETE CASCADE,
  name text NOT NULL,
  color text,
  PRIMARY KEY (pull_request_id, name)
);
--> statement-breakpoint
CREATE INDEX idx_prl_name ON pull_request_labels (name);
--> statement-breakpoint
CREATE TABLE pull_request_assignees (
  pull_request_url text NOT NULL REFERENCES pull_requests (url) ON DELETE CASCADE,
  user_id text NOT NULL REFERENCES pull_request_users (user_id) ON DELETE CASCADE,
  PRIMARY KEY (pull_request_url, user_id)
);
--> statement-breakpoint
CREATE INDEX idx_pra_pull_request_url ON pull_request_assignees (pull_request_url);
--> statement-breakpoint
CREATE INDEX idx_pra_user_id ON pull_request_assignees (user_id);
--> statement-breakpoint
CREATE TABLE pull_request_checks (
  id text PRIMARY KEY NOT NULL,
  pull_request_url text NOT NULL REFERENCES pull_requests (url) ON DELETE CASCADE,
  commit_sha text NOT NULL,
  name text NOT NULL,
  status text NOT NULL,
  conclusion text NOT NULL,
  details_url text,
  started_at text,
  completed_at text,
  workflow_name text,
  app_name text,
  app_logo_url text
);
--> statement-breakpoint
CREATE INDEX idx_prc_pull_request_url ON pull_request_checks (pull_request_url);
--> statement-breakpoint
CREATE INDEX idx_prc_commit_sha ON pull_request_checks (commit_sha);
--> statement-breakpoint
CREATE TABLE project_remotes (
  project_id text NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  remote_name text NOT NULL,
  remote_url text NOT NULL,
  PRIMARY KEY (project_id, remote_name)
);
