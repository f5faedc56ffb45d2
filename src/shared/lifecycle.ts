/** How far a project or a task has started. */
export type BootstrapStatus =
  | { status: 'ready' }
  | { status: 'bootstrapping' }
  | { status: 'error'; message: string }
  | { status: 'not-started' }

/** Why something could not be started or torn down. */
export type LifecycleError =
  | { type: 'error'; message: string }
  | {
      type: 'timeout'
      message: string
      /** The limit, in milliseconds. */
      timeout: number
    }
