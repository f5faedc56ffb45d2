/** The command among git's arguments: "add" in "-c a=b -C folder add file". */
export function commandIn(args: readonly string[]): string | undefined {
  let index = 0
  while (args[index]?.startsWith('-')) index += args[index] === '-c' || args[index] === '-C' ? 2 : 1
  return args[index]
}
