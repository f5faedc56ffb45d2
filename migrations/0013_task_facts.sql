CREATE TABLE worktree_pools (
  project_id text PRIMARY KEY NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  folder_name text NOT NULL
);
--> statement-breakpoint
CREATE TABLE task_folders (
  task_id text PRIMARY KEY NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
  folder text NOT NULL
);
--> statement-breakpoint
-- The next three have no foreign keys: their rows are needed after the task was deleted.
CREATE TABLE task_machines (
  task_id text PRIMARY KEY NOT NULL,
  project_id text NOT NULL,
  place text NOT NULL,
  remote_workspace_id text NOT NULL,
  terminate_command text NOT NULL
);
--> statement-breakpoint
CREATE TABLE task_removals (
  id text PRIMARY KEY NOT NULL,
  task_id text NOT NULL,
  project_id text NOT NULL,
  task_branch text,
  folder text,
  is_deleted integer NOT NULL,
  may_discard integer NOT NULL,
  is_own_branch integer NOT NULL
);
--> statement-breakpoint
CREATE TABLE session_removals (
  session_id text PRIMARY KEY NOT NULL,
  project_id text NOT NULL
);
--> statement-breakpoint
-- These facts were JSON in `kv`. What cannot be read stays there.
CREATE TEMP TABLE facts AS
SELECT
  key,
  substr(key, 1, instr(key, ':') - 1) AS kind,
  substr(key, instr(key, ':') + 1) AS id,
  value,
  json_type(value) AS type
FROM kv
WHERE json_valid(value) AND (
  key GLOB 'worktree-pool:*' OR key GLOB 'task-folder:*' OR key GLOB 'task-machine:*'
  OR key GLOB 'task-removal:*' OR key GLOB 'session-removal:*'
);
--> statement-breakpoint
INSERT INTO worktree_pools
SELECT id, value ->> '$' FROM facts
WHERE kind = 'worktree-pool' AND type = 'text' AND id IN (SELECT id FROM projects);
--> statement-breakpoint
INSERT INTO task_folders
SELECT id, value ->> '$' FROM facts
WHERE kind = 'task-folder' AND type = 'text' AND id IN (SELECT id FROM tasks);
--> statement-breakpoint
INSERT INTO task_machines
SELECT
  id,
  ifnull(value ->> 'projectId', ''),
  ifnull(value ->> 'place', ''),
  ifnull(value ->> 'remoteWorkspaceId', ''),
  ifnull(value ->> 'terminateCommand', '')
FROM facts
WHERE kind = 'task-machine' AND type = 'object';
--> statement-breakpoint
INSERT INTO task_removals
SELECT
  id,
  ifnull(value ->> 'taskId', ''),
  ifnull(value ->> 'projectId', ''),
  value ->> 'taskBranch',
  value ->> 'folder',
  ifnull(value ->> 'isDeleted', 0),
  ifnull(value ->> 'mayDiscard', 0),
  ifnull(value ->> 'isOwnBranch', 0)
FROM facts
WHERE kind = 'task-removal' AND type = 'object';
--> statement-breakpoint
INSERT INTO session_removals
SELECT id, ifnull(value ->> 'projectId', '') FROM facts
WHERE kind = 'session-removal' AND type = 'object';
--> statement-breakpoint
DELETE FROM kv WHERE key IN (SELECT key FROM facts);
--> statement-breakpoint
DROP TABLE facts;
