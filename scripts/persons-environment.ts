import { delimiter, dirname, join } from 'node:path'

import { runtime } from './install.mjs'

/**
 * The environment without what npm and our scripts add. Agents and shells that the program starts have to find the
 * person's own `node`, and must not seem to run in an npm script.
 */
export function personsEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const cleaned: NodeJS.ProcessEnv = {}
  for (const [name, value] of Object.entries(env)) {
    if (!/^(npm_.*|INIT_CWD|NODE)$/i.test(name)) cleaned[name] = value
  }
  const path = Object.keys(cleaned).find(name => name.toUpperCase() === 'PATH')
  if (path) {
    const own = dirname(runtime())
    const isAdded = (folder: string) =>
      folder === own || folder.endsWith(join('node_modules', '.bin')) || folder.endsWith('node-gyp-bin')
    cleaned[path] = cleaned[path]
      ?.split(delimiter)
      .filter(folder => !isAdded(folder))
      .join(delimiter)
  }
  return cleaned
}
