import { makeAutoObservable } from 'mobx'

/** The addresses of the development servers that run in a task's terminals and scripts. */
export class DevServerStore {
  readonly #scopes: string[]

  constructor(taskId: string, workspaceId: string) {
    this.#scopes = [taskId, workspaceId]
    makeAutoObservable(this)
  }

  get urls(): string[] {
    return this.#scopes.flatMap(() => [])
  }

  dispose(): void {}
}
