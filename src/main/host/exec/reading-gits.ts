import type { ChildProcess } from 'node:child_process'

import { commandIn } from './git-command.ts'

/** Commands that change nothing, with whatever options they are called here. */
const READING =
  /^(blame|cat-file|check-ignore|diff|for-each-ref|grep|log|ls-(files|remote|tree)|merge-base|rev-(list|parse)|show|status)$/

/** Further commands for which git never runs a hook. */
const WITHOUT_HOOKS = /^(config|remote (-v|get-url)|symbolic-ref --quiet HEAD$|worktree list)( |$)/

const running = new Set<ChildProcess>()

process.on('exit', () => {
  for (const { pid } of running) {
    try {
      process.kill(process.platform === 'win32' ? pid! : -pid!, 'SIGTERM')
    } catch {
      // It has just ended.
    }
  }
})

/**
 * Ends a git that only reads when this process ends. On a network drive that does not answer, it would stay for ever. All
 * others must finish, such as a commit.
 */
export function endWithProgram(git: ChildProcess, args: readonly string[]): void {
  if (!isReading(args)) return
  running.add(git)
  git.once('exit', () => running.delete(git))
}

export function canRunHooks(args: readonly string[]): boolean {
  return !isReading(args) && !WITHOUT_HOOKS.test(commandIn(args).join(' '))
}

function isReading(args: readonly string[]): boolean {
  return READING.test(commandIn(args)[0] ?? '')
}
