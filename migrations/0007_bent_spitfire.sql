ALTER TABLE tasks ADD workspace_provider text;
--> statement-breakpoint
ALTER TABLE tasks ADD workspace_id text;
--> statement-breakpoint
ALTER TABLE tasks ADD workspace_provider_data text;
