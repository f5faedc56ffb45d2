// Reports imports that are not allowed between these folders. See ARCHITECTURE.md.
import { globSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'

const root = resolve(import.meta.dirname, '..')
const accountServer = join(root, 'account-server')

/** What a folder may import besides itself. For the window, `main` means only the type of the router. */
const ROOMS: Record<string, string[]> = {
  shared: [],
  shell: ['shared'],
  'shell/page': ['shared'],
  main: ['shared', 'shell'],
  'account-server': ['shared'],
  renderer: ['shared', 'shell/page'],
}

/** Both processes are built in an order: what is in such a folder may import itself and the folders before it. */
const ORDERS: Record<string, string[]> = {
  main: ['core', 'host', 'agents', 'workspace', 'integrations', 'library', 'legacy-port', 'requests'],
  renderer: [
    'core',
    'stores',
    'parts',
    'settings',
    'library',
    'projects',
    'task-workspace',
    'editor',
    'changes',
    'window',
  ],
}

/** `main/workspace/git` → 3. The files that start a process rank above all of its folders. */
function rank(capability: string | undefined): number {
  const [room = '', area = ''] = capability?.split('/') ?? []
  return ORDERS[room]?.indexOf(area) ?? Infinity
}

/** `src/main/workspace/git/status.ts` → room `main`, capability `main/workspace/git`. */
function place(file: string) {
  if (dirname(file) === accountServer) return { room: 'account-server', capability: undefined }
  const parts = relative(join(root, 'src'), file).split(/[\\/]/)
  if (parts[0] === 'shell') return { room: parts[1] === 'page' ? 'shell/page' : 'shell', capability: undefined }
  const inside = parts.slice(0, -1)
  const capability = inside.length >= 3 ? inside.slice(0, 3).join('/') : undefined
  return { room: parts[0] ?? '', capability }
}

/** The folder that `#shared` in `package.json` stands for, as a path from the importing file. */
function relativeToShared(file: string): string {
  const path = relative(dirname(file), join(root, 'src/shared'))
  return path.startsWith('.') ? path : `./${path}`
}

const faults: string[] = []
for (const name of globSync(['src/**/*.{ts,tsx}', 'account-server/*.ts'], { cwd: root })) {
  const file = join(root, name)
  const from = place(file)
  const isTest = /\.(test|bench)\.tsx?$|[\\/]testing\.ts$/.test(name)
  const text = readFileSync(file, 'utf8')
  for (const match of text.matchAll(
    /(?:^|\n)\s*(import|export)(\s+type)?\b[^'"`;]*?from\s*['"]([^'"]+)['"]|\bimport(?:\(\s*| )['"]([^'"]+)['"]/g,
  )) {
    const target = (match[3] ?? match[4] ?? '').replace(/^#shared\//, `${relativeToShared(file)}/`)
    if (!target.startsWith('.')) {
      if (from.room === 'shared' && target.startsWith('node:') && !isTest)
        faults.push(`${name}: shared code stands alone, but imports ${target}`)
      continue
    }
    const path = resolve(dirname(file), target.replace(/\?.*$/, ''))
    if (relative(join(root, 'src'), path).startsWith('..') && dirname(path) !== accountServer) {
      if (!isTest && !/\.(json|svg|css)$/.test(path)) faults.push(`${name}: imports ${target} from outside src`)
      continue
    }
    const to = place(path)
    if (isTest && (to.room === from.room || ROOMS[from.room]?.includes(to.room))) continue
    // Everything else reaches the service like a hosted one, by its address.
    if (name === 'src/main/start.ts' && path === join(accountServer, 'index.ts')) continue
    const routerType = from.room === 'renderer' && match[2] !== undefined && path === join(root, 'src/main/router.ts')
    if (to.room !== from.room && !ROOMS[from.room]?.includes(to.room) && !routerType) {
      faults.push(`${name}: ${from.room} may not import ${to.room} (${target})`)
    } else if (to.room === 'shell' && from.room === 'main' && !/src[\\/]shell[\\/](index|types)\.ts$/.test(path)) {
      faults.push(`${name}: of the shell, only its index.ts may be imported (${target})`)
    } else if (to.capability && to.capability !== from.capability && !/[\\/]index\.tsx?$|\.css$/.test(path)) {
      faults.push(`${name}: of ${to.capability}, only its index.ts may be imported (${target})`)
    } else if (from.capability && rank(from.capability) < 0) {
      faults.push(`${name}: ${from.capability} has no place in the order of folders`)
    } else if (from.capability && to.room === from.room && rank(to.capability) > rank(from.capability)) {
      faults.push(`${name}: ${from.capability} is built before ${to.capability} (${target})`)
    }
  }
}

for (const fault of faults) console.error(fault)
process.exitCode = faults.length > 0 ? 1 : 0
