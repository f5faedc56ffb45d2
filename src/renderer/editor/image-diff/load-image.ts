import { gitRefToString, type GitImageResult, type GitRef } from '#shared/git.ts'

import { rpc } from '../../core/rpc/index.ts'
import type { FileAddress } from '../../stores/models/index.ts'

export type ImageSideState =
  | { status: 'ready'; dataUrl: string; size: number }
  /** The file does not exist on this side. */
  | { status: 'missing' }
  | { status: 'unavailable'; reason: Extract<GitImageResult, { kind: 'unavailable' }>['reason'] }

/** An image can't be read while a program is writing it. */
const RETRY_AFTER_MS = [120, 300, 600]

/** Loads the version in git if `ref` is given, and the file on disk otherwise. */
export async function loadImage(file: FileAddress, ref?: GitRef): Promise<ImageSideState> {
  const load = () => (ref ? loadFromGit(file, ref) : loadFromDisk(file))
  let state = await load()
  for (const delay of RETRY_AFTER_MS) {
    if (state.status !== 'unavailable' || state.reason !== 'git-error') break
    await new Promise(resolve => setTimeout(resolve, delay))
    state = await load()
  }
  return state
}

const UNREADABLE: ImageSideState = { status: 'unavailable', reason: 'git-error' }

async function loadFromGit({ projectId, workspaceId, filePath }: FileAddress, ref: GitRef): Promise<ImageSideState> {
  const place = [projectId, workspaceId, filePath] as const
  const answer = await (ref.kind === 'staged'
    ? rpc.git.getImageAtIndex(...place)
    : rpc.git.getImageAtRef(...place, gitRefToString(ref)))
  if (!answer.success) return UNREADABLE
  const { result } = answer.data
  if (result.kind === 'image') return { status: 'ready', ...result.image }
  return result.kind === 'missing' ? { status: 'missing' } : { status: 'unavailable', reason: result.reason }
}

async function loadFromDisk({ projectId, workspaceId, filePath }: FileAddress): Promise<ImageSideState> {
  const place = [projectId, workspaceId, filePath] as const
  const answer = await rpc.fs.readImage(...place)
  if (answer.success && answer.data.success) return { status: 'ready', ...answer.data }
  const look = await rpc.fs.statFile(...place)
  if (look.success && look.data.entry === null) return { status: 'missing' }
  const isTooLarge = answer.success && !answer.data.success && answer.data.error.startsWith('Image too large')
  return isTooLarge ? { status: 'unavailable', reason: 'too-large' } : UNREADABLE
}
