/** The window's views with their parameters. */
export interface ViewParams {
  home: object
  project: { projectId: string }
  task: { projectId: string; taskId: string }
  settings: { tab?: string }
  library: { tab?: string }
  skills: object
  mcp: object
  automations: object
}

export type ViewId = keyof ViewParams
