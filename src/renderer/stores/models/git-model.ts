import { runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'
import { gitRefToString, type GitRef, type GitText } from '#shared/git.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { bufferUriOf, toGitUri } from '../model-addresses/index.ts'
import { toEditorText } from './file-form.ts'
import { modelStates } from './model-states.ts'
import { makeTextModel, replaceText, type Monaco, type TextModel } from './text-buffer.ts'
import type { FileAddress } from './types.ts'

/** The read-only text of a file in git at a ref. */
export class GitModel {
  readonly file: FileAddress
  readonly ref: GitRef
  readonly uri: string
  #text: string | undefined
  #model: TextModel | undefined
  #readings = 0

  constructor(file: FileAddress, ref: GitRef) {
    this.file = file
    this.ref = ref
    this.uri = toGitUri(bufferUriOf(file), ref)
    runInAction(() => modelStates.status.set(this.uri, 'loading'))
  }

  get text(): string | undefined {
    return this.#text
  }

  get hasText(): boolean {
    return this.#text !== undefined
  }

  async read(): Promise<void> {
    const reading = ++this.#readings
    const answer = await readText(this.file, this.ref).catch((error: unknown) => errorMessage(error))
    // Ignore the answer if a later read has started.
    if (reading === this.#readings) this.#take(answer)
  }

  /** The text is empty if the file does not exist. */
  getTextModel(monaco: Monaco): TextModel | undefined {
    if (this.#text === undefined) return undefined
    this.#model ??= makeTextModel(monaco, this.#text, this.file.filePath, this.uri)
    return this.#model
  }

  dispose(): void {
    this.#readings++
    this.#model?.dispose()
    runInAction(() => {
      for (const states of [modelStates.status, modelStates.totalSizes, modelStates.failures]) states.delete(this.uri)
    })
  }

  /** `answer` is the text, or an error message. */
  #take(answer: GitText | string): void {
    const { status, totalSizes, failures } = modelStates
    runInAction(() => {
      failures.delete(this.uri)
      totalSizes.delete(this.uri)
      if (typeof answer === 'string') {
        this.#text = undefined
        status.set(this.uri, 'error')
        failures.set(this.uri, answer)
      } else if (answer.totalSize !== undefined) {
        this.#text = undefined
        status.set(this.uri, 'too-large')
        totalSizes.set(this.uri, answer.totalSize)
      } else {
        this.#text = toEditorText(answer.content ?? '')
        if (this.#model) replaceText(this.#model, this.#text)
        status.set(this.uri, answer.content === null ? 'missing' : 'ready')
      }
    })
  }
}

async function readText({ projectId, workspaceId, filePath }: FileAddress, ref: GitRef): Promise<GitText> {
  const place = [projectId, workspaceId, filePath] as const
  return dataOf(
    await (ref.kind === 'staged'
      ? rpc.git.getFileAtIndex(...place)
      : rpc.git.getFileAtRef(...place, gitRefToString(ref))),
  )
}
