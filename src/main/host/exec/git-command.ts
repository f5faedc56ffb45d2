/** The command among git's arguments, with its own ones: "add" and "file" in "-c a=b -C folder add file". */
export function commandIn(args: readonly string[]): readonly string[] {
  let index = 0
  while (args[index]?.startsWith('-')) index += args[index] === '-c' || args[index] === '-C' ? 2 : 1
  return args.slice(index)
}
