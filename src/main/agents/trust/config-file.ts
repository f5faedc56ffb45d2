import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { readText, replaceFile } from '../config-files/index.ts'

/** A configuration file on this machine or on a host. */
export interface ConfigFile {
  /** Returns undefined when there is no such file. */
  read(): Promise<string | undefined>
  /** Replaces the text that `read` has returned last. Returns false if somebody has changed the file since. */
  replace(text: string): Promise<boolean>
}

export type RemoteFiles = Pick<IFileSystem, 'write' | 'realPath'>

export function localConfig(path: string): ConfigFile {
  let old: string | undefined
  return {
    read: async () => (old = await readText(path)),
    replace: text => replaceFile(path, text, async () => (await readText(path)) === old),
  }
}

/** A longer file on a host is left unchanged. */
const CLAUDE_CONFIG_MAX_BYTES = 2 * 1024 * 1024

/**
 * The beginning of both scripts. Claude Code waits while one of them works on its file, and they wait for it, as in
 * `whileClaudeWaits`. `describe` prints a file's size and a checksum.
 */
const BEGIN = `
  describe() { echo $(wc -c <"$1") $({ cksum || md5sum; } <"$1" 2>/dev/null); }
  lock=
  new=
  trap 'rm -f "$new"; [ -z "$lock" ] || rmdir "$lock"' EXIT
  trap 'exit 1' HUP INT TERM
  turn=0
  until [ "\${1##*/}" != .claude.json ] || { mkdir "$1.lock" 2>/dev/null && lock=$1.lock; }; do
    # Without another one, the folder is read-only, or the lock has just gone.
    if [ -d "$1.lock" ]; then turn=$((turn + 1)); else turn=$((turn + 30)); fi
    [ $turn -lt 100 ] || break
    [ -z "$(find "$1.lock" -prune -mmin +1 2>/dev/null)" ] || rmdir "$1.lock"
    sleep 0.1
  done
`

/** Describes the file `$1` in a line, and then prints its text. Prints nothing if there is no such file. */
const READ = `${BEGIN} [ ! -e "$1" ] || { [ -f "$1" ] && describe "$1" && cat "$1"; }`

/**
 * Replaces a part of the file `$1` by the text `$TOLVAN_TEXT`: `$3` bytes before it stay, and `$4` bytes behind it.
 * Prints "changed" if `$2` no longer describes the file, and "fixed" if no other file can take its place.
 *
 * The text is no argument, since everybody on the host can read those, and it can contain the keys of a project's tools.
 */
const REPLACE = `${BEGIN}
  file=$1
  while [ -L "$file" ]; do
    target=$(readlink "$file")
    case $target in /*) file=$target;; *) file=$(dirname "$file")/$target;; esac
  done
  [ "$([ ! -e "$file" ] || describe "$file")" = "$2" ] || { echo changed; exit; }
  new=$file.tolvan-$$
  umask 077
  {
    { [ ! -e "$file" ] || cp -p "$file" "$new"; } &&
    {
      { [ "$3" = 0 ] || head -c "$3" "$file"; } && printf %s "$TOLVAN_TEXT" && { [ "$4" = 0 ] || tail -c "$4" "$file"; }
    } >"$new" && mv -f "$new" "$file"
  } 2>/dev/null || { [ -e "$file" ] && echo fixed; }`

/**
 * Each step is one command, since a distant host takes a while for each answer. The file is read only once until it is
 * replaced, or was changed by somebody else.
 */
export function remoteConfig(path: string, files: RemoteFiles, ctx: IExecutionContext): ConfigFile {
  const run = (script: string, args: (string | number)[] = [], env?: Record<string, string>) =>
    ctx.exec('sh', ['-c', script, 'sh', path, ...args.map(String)], { maxBuffer: CLAUDE_CONFIG_MAX_BYTES, env })
  let old = ''
  let description = ''
  const readNow = async () => {
    const { stdout } = await run(READ)
    const start = stdout.indexOf('\n') + 1
    description = stdout.slice(0, start).trimEnd()
    old = stdout.slice(start)
    if (start === 0) return undefined
    // Other bytes were replaced on the way, and writing them back would damage the file.
    if (Buffer.byteLength(old) !== Number(description.split(' ')[0])) throw new Error(`${path} is no text`)
    return old
  }
  let reading: ReturnType<typeof readNow> | undefined
  return {
    read: () => (reading ??= readNow()),
    async replace(text) {
      reading = undefined
      const { before, after, added } = findChange(Buffer.from(old), Buffer.from(text))
      const { stdout } = await run(REPLACE, [description, before, after], { TOLVAN_TEXT: added })
      // Such as a file that is mounted into a container.
      if (stdout.startsWith('fixed')) await files.write(path, text)
      return !stdout.startsWith('changed')
    },
  }
}

/** Returns how many bytes at the start and at the end stay, and the text that comes between them. */
function findChange(old: Buffer, text: Buffer): { before: number; after: number; added: string } {
  const shorter = Math.min(old.length, text.length)
  let before = 0
  while (before < shorter && old[before] === text[before]) before++
  let after = 0
  while (after < shorter - before && old.at(-1 - after) === text.at(-1 - after)) after++
  // The text between them consists of whole letters.
  const isInLetter = (at: number) => (text[at]! & 0xc0) === 0x80
  while (isInLetter(before)) before--
  while (after > 0 && isInLetter(text.length - after)) after--
  return { before, after, added: text.toString('utf8', before, text.length - after) }
}
