import { sql, type ColumnType, type Generated, type Insertable, type Selectable } from 'kysely'

/** The current time, in the same format as the default values of the tables. */
export const NOW = sql<string>`CURRENT_TIMESTAMP`

/** `YYYY-MM-DD HH:MM:SS` in UTC as the database fills it in, or ISO 8601 where a service wrote it. */
type Time = Generated<string>
/** 0 or 1; `true` and `false` may be written. */
type Flag = ColumnType<number, number | boolean | undefined, number | boolean>
type NullableFlag = ColumnType<number | null, number | boolean | null | undefined, number | boolean | null>
/** Text that holds JSON. */
type Json = string

/** The tables after all migrations. To add a column, add a migration first. */
export interface Schema {
  ssh_connections: {
    id: string
    name: string
    host: string
    port: Generated<number>
    username: string
    auth_type: Generated<'password' | 'key' | 'agent'>
    private_key_path: string | null
    use_agent: Flag
    metadata: Json | null
    created_at: Time
    updated_at: Time
  }
  projects: {
    id: string
    name: string
    path: string
    workspace_provider: Generated<'local' | 'ssh'>
    base_ref: string | null
    ssh_connection_id: string | null
    created_at: Time
    updated_at: Time
    description: string | null
    /** An image as a `data:` URL. */
    logo: string | null
    /** The commit that was checked out when the project was last opened. Tells its repository from others. */
    known_commit: string | null
  }
  project_tags: { project_id: string; tag: string }
  /** Without the remotes that were only added to open a stranger's pull request. */
  project_remotes: { project_id: string; remote_name: string; remote_url: string }
  app_settings: { key: string; value: Json; updated_at: Generated<number | string> }
  tasks: {
    id: string
    project_id: string
    name: string
    status: string
    source_branch: Json | null
    task_branch: string | null
    linked_issue: Json | null
    /** Null while the task is active. */
    archived_at: string | null
    created_at: Time
    updated_at: Time
    last_interacted_at: string | null
    status_changed_at: Time
    is_pinned: Flag
    /** "byoi" for a task on a machine of its own; null for one in a folder of the project's machine. */
    workspace_provider: string | null
    workspace_id: string | null
    workspace_provider_data: Json | null
    /** The number of the pull request on whose branch the task works. */
    pull_request: number | null
    /** Its commits come from a stranger's fork. */
    is_strangers: Flag
    /** The branch that was last seen in the task's folder. Null if that is `task_branch`. */
    checked_out_branch: string | null
    /** The folder that was removed when the task was archived, with all links resolved. */
    former_folder: string | null
  }
  /** The folders below the worktree directory that hold the projects' worktrees. */
  worktree_pools: { project_id: string; folder_name: string }
  /** The worktree directories that each project has had. */
  worktree_directories: { project_id: string; directory: string }
  /** The folders in which tasks work, with all links resolved. Tasks in their project's own folder have no row. */
  task_folders: { task_id: string; folder: string }
  /** Machines that have not been ended yet. Their tasks may be deleted already. */
  task_machines: {
    task_id: string
    project_id: string
    place: string
    remote_workspace_id: string
    terminate_command: string
  }
  /** What is still to be removed of archived and deleted tasks. */
  task_removals: {
    id: string
    task_id: string
    project_id: string
    task_branch: string | null
    folder: string | null
    is_deleted: Flag
    is_own_branch: Flag
  }
  /** Folders that the program has marked as trusted in Claude Code's settings on that machine. */
  trusted_folders: { machine: string; folder: string; settings_folder: string }
  /** Programs of deleted conversations and terminals that are still to be ended. */
  session_removals: { session_id: string; project_id: string }
  pull_request_users: {
    user_id: string
    user_name: string
    display_name: string | null
    avatar_url: string | null
    url: string | null
    user_updated_at: string | null
    user_created_at: string | null
  }
  pull_requests: {
    url: string
    provider: Generated<string>
    repository_url: string
    base_ref_name: string
    base_ref_oid: string
    head_repository_url: string
    /** Null until the pull request has been read again after an update of the program. */
    is_cross_repository: NullableFlag
    has_hidden_checks: NullableFlag
    head_ref_name: string
    head_ref_oid: string
    /** The number as it is shown, with its "#". */
    identifier: string | null
    title: string
    description: string | null
    status: Generated<string>
    is_draft: NullableFlag
    author_user_id: string | null
    additions: number | null
    deletions: number | null
    changed_files: number | null
    commit_count: number | null
    mergeable_status: string | null
    merge_state_status: string | null
    review_decision: string | null
    pull_request_created_at: Time
    pull_request_updated_at: Time
  }
  pull_request_labels: {
    /** The pull request's URL. */
    pull_request_id: string
    name: string
    color: string | null
  }
  pull_request_assignees: { pull_request_url: string; user_id: string }
  pull_request_checks: {
    id: string
    pull_request_url: string
    commit_sha: string
    name: string
    status: string
    conclusion: string
    details_url: string | null
    started_at: string | null
    completed_at: string | null
    workflow_name: string | null
    app_name: string | null
    app_logo_url: string | null
  }
  conversations: {
    id: string
    project_id: string
    task_id: string
    title: string
    /** An agent of the catalog. */
    provider: string | null
    config: string | null
    created_at: Time
    updated_at: Time
    last_interacted_at: string | null
    is_initial_conversation: NullableFlag
    automation_id: string | null
    /** What the agent is doing. Null if there is nothing to show of it. */
    agent_state: Json | null
    /** Which session of its own the agent has for this conversation. Null if an earlier version was used last. */
    agent_session: string | null
    /**
     * Whether this session has the conversation's id. False if the person has switched to another one, and null if it
     * began without an id or in an earlier version.
     */
    has_named_session: NullableFlag
    /** What the agent was to do first, until it has finished a turn or was told something else. */
    first_prompt: string | null
  }
  terminals: {
    id: string
    project_id: string
    task_id: string
    ssh: Flag
    name: string
    created_at: Time
    updated_at: Time
  }
  messages: {
    id: string
    conversation_id: string
    content: string
    sender: string
    timestamp: Time
    metadata: Json | null
  }
  editor_buffers: {
    /** `<projectId>:<workspaceId>:<filePath>` */
    id: string
    project_id: string
    workspace_id: string
    file_path: string
    content: string
    /** Milliseconds since 1970. */
    updated_at: number
  }
  kv: {
    key: string
    value: Json
    /** Milliseconds since 1970. */
    updated_at: Generated<number>
  }
  app_secrets: {
    key: string
    /** Encrypted, as Base64. */
    secret: string
  }
}

/** A row as it is read. */
export type Row<Table extends keyof Schema> = Selectable<Schema[Table]>
/** A row as it is inserted: what the database fills in may be left out. */
export type NewRow<Table extends keyof Schema> = Insertable<Schema[Table]>
