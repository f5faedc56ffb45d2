/** Says what is missing in an address such as "example.com/page" or "localhost:3000". Returns undefined for all others. */
export function findAddressFault(address: string): string | undefined {
  const lacksScheme = /^[\w-]+(\.[\w-]+|:\d+)+(\/|$)/.test(address.trim())
  return lacksScheme ? 'The whole address is needed, with https:// at its start.' : undefined
}
