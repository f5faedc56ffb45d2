import { compareStructural, reaction } from 'mobx'

import { findLineChanges, modelRegistry, type FileAddress, type WorkingCopy } from '../models/index.ts'
import type { DraftCommentsStore } from './draft-comments-store.ts'

interface Line {
  /** Starting at 1. */
  lineNumber: number
  lineContent?: string | null
}

/**
 * Moves comments together with their lines, whoever changes the file, and whether it is shown or not. Returns a function
 * that stops this.
 */
export function followLines(store: DraftCommentsStore, copy: WorkingCopy): () => void {
  const followed = new Map<string, () => void>()
  const stop = reaction(
    () => [...new Set(store.comments.map(({ filePath }) => filePath))].toSorted(),
    paths => {
      for (const [path, end] of followed) {
        if (paths.includes(path)) continue
        end()
        followed.delete(path)
      }
      for (const filePath of paths) {
        if (!followed.has(filePath)) followed.set(filePath, followFile(store, { ...copy, filePath }))
      }
    },
    { fireImmediately: true, equals: compareStructural },
  )
  return () => {
    stop()
    for (const end of followed.values()) end()
  }
}

function followFile(store: DraftCommentsStore, file: FileAddress): () => void {
  const { uri, release } = modelRegistry.registerModel(file)
  let before: string[] = []
  const stop = reaction(
    () => modelRegistry.getValue(uri),
    text => {
      // The comments of a deleted file stay where they are.
      if (text === undefined) return
      const after = text.split('\n')
      for (const comment of store.getCommentsForFile(file.filePath)) {
        const line = findMovedLine(before, after, comment)
        store.moveComment(comment.id, line, after[line - 1]!)
      }
      before = after
    },
    { fireImmediately: true },
  )
  return () => {
    stop()
    release()
  }
}

/** Returns the new number of a line after `before` was changed to `after`. */
export function findMovedLine(before: readonly string[], after: readonly string[], line: Line): number {
  // The comment is from another version of the file, such as the one before a restart.
  if (before[line.lineNumber - 1] !== line.lineContent) return findLine(after, line)
  let [index, shift] = [line.lineNumber - 1, 0]
  for (const { start, end, newStart, newEnd } of findLineChanges(before, after)) {
    if (index < start) break
    if (index < end) {
      const replacement = newStart + Math.min(index - start, Math.max(newEnd - newStart - 1, 0))
      return findLine(after, { ...line, lineNumber: replacement + 1 })
    }
    shift = newEnd - end
  }
  index += shift
  return index + 1
}

/** Returns the nearest line with the same text, or else the line with the same number. */
export function findLine(lines: readonly string[], { lineNumber, lineContent }: Line): number {
  const start = Math.min(lineNumber, lines.length)
  if (!lineContent?.trim()) return start
  for (let distance = 0; distance < lines.length; distance++) {
    const found = [start - distance, start + distance].find(line => lines[line - 1] === lineContent)
    if (found !== undefined) return found
  }
  return start
}
