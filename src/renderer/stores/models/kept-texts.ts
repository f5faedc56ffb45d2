import { runInAction } from 'mobx'

import { isWithin } from '#shared/paths.ts'

import { LatestRequests, rpc } from '../../core/rpc/index.ts'
import { bufferUriOf } from '../model-addresses/index.ts'
import { modelStates } from './model-states.ts'
import type { FileAddress, WorkingCopy } from './types.ts'

/** Unsaved text of a file. */
export interface KeptText {
  text: string
  /** The `hashText` of the file on which the text is based, or null if unknown. */
  typedOver: string | null
}

type KeptTextsOfCopy = Map<string, KeptText>

const placeOf = ({ projectId, workspaceId }: WorkingCopy) => [projectId, workspaceId] as const

/** Unsaved texts by the paths of their files. The main process stores them for the next start. */
export class KeptTexts {
  /** Loaded once, because only this window changes them. */
  readonly #copies = new Map<string, Promise<KeptTextsOfCopy>>()
  readonly #requests = new LatestRequests()

  /** Loads the unsaved texts of a working copy and marks their files as changed, even if they are not open. */
  load(copy: WorkingCopy): Promise<KeptTextsOfCopy> {
    const key = placeOf(copy).join('\n')
    const known = this.#copies.get(key)
    if (known) return known
    const reading = this.#read(copy)
    this.#copies.set(key, reading)
    // The next call tries again.
    reading.catch(() => this.#copies.delete(key))
    return reading
  }

  async find(file: FileAddress): Promise<KeptText | undefined> {
    return (await this.load(file)).get(file.filePath)
  }

  keep(file: FileAddress, kept: KeptText): void {
    void this.load(file).then(texts => texts.set(file.filePath, kept))
    const { text, typedOver } = kept
    this.#requests.send(bufferUriOf(file), () =>
      rpc.editorBuffer.saveBuffer(...placeOf(file), file.filePath, text, typedOver ?? ''),
    )
  }

  forget(file: FileAddress): void {
    void this.load(file).then(texts => texts.delete(file.filePath))
    this.#requests.send(bufferUriOf(file), () => rpc.editorBuffer.clearBuffer(...placeOf(file), file.filePath))
  }

  /** Call this after a file or folder was renamed. */
  async move(copy: WorkingCopy, from: string, to: string): Promise<void> {
    for (const [filePath, kept] of await this.#within(copy, from)) {
      const file = { ...copy, filePath: to + filePath.slice(from.length) }
      this.keep(file, kept)
      runInAction(() => modelStates.dirtyUris.add(bufferUriOf(file)))
    }
    await this.forgetAll(copy, from)
  }

  /** Deletes the unsaved text of a file, or of all files in a folder. */
  async forgetAll(copy: WorkingCopy, path: string): Promise<void> {
    for (const [filePath] of await this.#within(copy, path)) {
      const file = { ...copy, filePath }
      this.forget(file)
      runInAction(() => modelStates.dirtyUris.delete(bufferUriOf(file)))
    }
  }

  async #within(copy: WorkingCopy, path: string): Promise<Array<[filePath: string, KeptText]>> {
    return [...(await this.load(copy))].filter(([filePath]) => isWithin(filePath, path))
  }

  async #read(copy: WorkingCopy): Promise<KeptTextsOfCopy> {
    const buffers = await rpc.editorBuffer.listBuffers(...placeOf(copy))
    runInAction(() => {
      for (const { filePath } of buffers) modelStates.dirtyUris.add(bufferUriOf({ ...copy, filePath }))
    })
    return new Map(buffers.map(({ filePath, content, typedOver }) => [filePath, { text: content, typedOver }]))
  }
}

/** A fast hash to compare texts. It need not be cryptographic, since nobody gains from a collision. */
export function hashText(text: string): string {
  let [a, b] = [0xdeadbeef, 0x41c6ce57]
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i)
    a = Math.imul(a ^ code, 2_654_435_761)
    b = Math.imul(b ^ code, 1_597_334_677)
  }
  return [text.length, a >>> 0, b >>> 0].join('-')
}
