/** The pages on which files of working copies are shown. Whoever knows the random host name can read the whole copy. */
const HOST = /^[0-9a-f]{32}\.localhost$/

export const filePageHost = (name: string): string => `${name}.localhost`

export function isFilePage(url: string): boolean {
  return HOST.test(URL.parse(url)?.hostname ?? '')
}
