import { delimiter, join } from 'node:path'

/**
 * The environment without the variables that npm adds. Agents and shells that the program starts have to find the
 * person's own `node`, and must not seem to run in an npm script.
 */
export function personsEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const cleaned: NodeJS.ProcessEnv = {}
  for (const [name, value] of Object.entries(env)) {
    if (!/^(npm_.*|INIT_CWD|NODE)$/i.test(name)) cleaned[name] = value
  }
  const path = Object.keys(cleaned).find(name => name.toUpperCase() === 'PATH')
  if (path) {
    const isNpms = (folder: string) => folder.endsWith(join('node_modules', '.bin')) || folder.endsWith('node-gyp-bin')
    cleaned[path] = cleaned[path]
      ?.split(delimiter)
      .filter(folder => !isNpms(folder))
      .join(delimiter)
  }
  return cleaned
}
