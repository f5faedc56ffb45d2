import { basenameFromAnyPath, isWithin, lastName } from '#shared/paths.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { type FileNode } from '../../stores/files/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'
import { showGone, showMade } from '../../task-workspace/file-actions/index.ts'
import { copyNames, pathIn } from './paths.ts'

/** The actions of the file tree on files. Existing files are never overwritten. */
export class FileOperations {
  readonly #task: ProvisionedTask
  readonly #place: readonly [projectId: string, workspaceId: string]

  constructor(task: ProvisionedTask) {
    this.#task = task
    this.#place = [task.projectId, task.workspaceId]
  }

  async create(path: string, type: FileNode['type']): Promise<void> {
    dataOf(await (type === 'file' ? rpc.fs.createFile : rpc.fs.mkdir)(...this.#place, path))
    showMade(this.#task, path)
  }

  async remove(path: string, recursive: boolean): Promise<void> {
    const answer = dataOf(await rpc.fs.removeFile(...this.#place, path, { recursive }))
    if (!answer.success) throw new Error(answer.error)
    showGone(this.#task, path)
  }

  /** Copies a file or folder under a new name in the same folder. */
  async duplicate({ path, name, parentPath }: FileNode): Promise<void> {
    await this.#copy(path, parentPath, copyNames(name))
  }

  /** Copies a file or folder, under the same name if it is not in use there. */
  async paste(path: string, folder: string | null): Promise<void> {
    if (folder !== null && isWithin(folder, path)) throw new Error('A folder cannot be copied into itself')
    const name = lastName(path)
    const names = function* () {
      yield name
      yield* copyNames(name)
    }
    await this.#copy(path, folder, names())
  }

  /** Copies a local file or folder into the top folder. */
  async importPath(localPath: string): Promise<void> {
    const name = basenameFromAnyPath(localPath)
    dataOf(await rpc.fs.importLocalPath(...this.#place, localPath, name))
    showMade(this.#task, name)
  }

  async #copy(path: string, folder: string | null, names: Iterable<string>): Promise<void> {
    for (const name of names) {
      const target = pathIn(folder, name)
      if (dataOf(await rpc.fs.statFile(...this.#place, target)).entry) continue
      dataOf(await rpc.fs.copyPath(...this.#place, path, target))
      showMade(this.#task, target)
      return
    }
  }
}
