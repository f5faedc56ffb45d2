DROP INDEX idx_projects_path;
--> statement-breakpoint
CREATE UNIQUE INDEX idx_projects_local_path ON projects (path) WHERE workspace_provider = 'local';
--> statement-breakpoint
CREATE UNIQUE INDEX idx_projects_host_path ON projects (path, ssh_connection_id) WHERE workspace_provider <> 'local';
