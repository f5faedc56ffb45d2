DROP INDEX idx_pull_requests_repository_url;
--> statement-breakpoint
CREATE INDEX idx_pull_requests_repository_created ON pull_requests (repository_url, pull_request_created_at, url);
--> statement-breakpoint
UPDATE pull_requests SET repository_url = lower(repository_url), head_repository_url = lower(head_repository_url);
--> statement-breakpoint
UPDATE project_remotes SET remote_url = lower(remote_url) WHERE remote_url LIKE 'https://github.com/%';
--> statement-breakpoint
DELETE FROM kv WHERE key LIKE 'pr:%' AND key <> lower(key);
