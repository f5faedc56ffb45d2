ALTER TABLE pull_requests ADD is_cross_repository integer;
--> statement-breakpoint
ALTER TABLE pull_requests ADD has_hidden_checks integer;
--> statement-breakpoint
-- Lets the next sync read everything again, which fills the first of the new columns.
DELETE FROM kv WHERE key GLOB 'pr:fullsync:*' OR key GLOB 'pr:incrementalsync:*';
