import type { ChangeKind } from '#shared/git.ts'

/** Shown beside the name of a changed file. */
export const CHANGE_KINDS: Record<ChangeKind, string> = {
  submodule: 'submodule',
  link: 'link',
  executable: 'now executable',
  'not-executable': 'no longer executable',
}
