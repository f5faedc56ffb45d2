/** How far the bringing up of a project or a task has come. */
export type BootstrapStatus =
  | { status: 'ready' }
  | { status: 'bootstrapping' }
  | { status: 'error'; message: string }
  | { status: 'not-started' }

/** Why something could not be brought up or torn down. */
export type LifecycleError =
  | { type: 'error'; message: string }
  | {
      type: 'timeout'
      message: string
      /** The limit, in milliseconds. */
      timeout: number
    }
