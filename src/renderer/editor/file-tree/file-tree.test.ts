import { autorun } from 'mobx'
import { expect, onTestFinished, test, vi } from 'vitest'

import { createModal, modalRegistry, modalStore } from '../../core/modals/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import type { FileNode } from '../../stores/files/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'
import { FileTreeView } from './file-tree-view.ts'
import { copyNames } from './paths.ts'
import { isPending, isUnlisted, pathsBetween, searchNodes, withPendingItem, type PendingNewItem } from './tree-rows.ts'

const node = (path: string, type: FileNode['type'] = 'file'): FileNode => {
  const names = path.split('/')
  return {
    path,
    name: names.at(-1)!,
    parentPath: names.slice(0, -1).join('/') || null,
    depth: names.length - 1,
    type,
    isHidden: false,
  }
}

const ROWS = [
  node('lib', 'directory'),
  node('src', 'directory'),
  node('src/in', 'directory'),
  node('src/in/a'),
  node('z'),
]

test.each([
  ['a.txt', ['a-copy.txt', 'a-copy-2.txt']],
  ['.env', ['.env-copy', '.env-copy-2']],
  ['Makefile', ['Makefile-copy', 'Makefile-copy-2']],
  ['archive.tar.gz', ['archive.tar-copy.gz', 'archive.tar-copy-2.gz']],
])('copies of %s are called %j', (name, names) => {
  const copies = copyNames(name)
  expect([copies.next().value, copies.next().value]).toEqual(names)
})

test.each([
  [null, ':new lib src src/in src/in/a z'],
  ['lib', 'lib :new src src/in src/in/a z'],
  ['src', 'lib src src/in src/in/a :new z'],
  ['gone', 'lib src src/in src/in/a z'],
])('a new item in %s comes after all visible rows of its folder', (parentPath, expected) => {
  const item: PendingNewItem = { isPending: true, parentPath, type: 'file', depth: 0 }
  const rows = withPendingItem(ROWS, item)
  expect(rows.map(row => (isPending(row) ? ':new' : row.path)).join(' ')).toBe(expected)
})

test('rows are selected in either direction, if both ends are visible', () => {
  expect(pathsBetween(ROWS, 'src/in', 'lib')).toEqual(['lib', 'src', 'src/in'])
  expect(pathsBetween(ROWS, 'lib', 'gone')).toBeUndefined()
})

test('what lies in a copied folder is not copied once more', () => {
  const place: object = { projectId: 'p', workspaceId: 'w' }
  const view = new FileTreeView(place as ProvisionedTask)
  view.copy(['src/in', 'src/in/a', 'src/inner', 'z'])
  expect(view.copiedPaths).toEqual(['src/in', 'src/inner', 'z'])
})

test('thousands of files can be deleted together without drawing the tree for each', async () => {
  connectMainProcess({ 'fs.removeFile': () => ({ success: true, data: { success: true } }) })
  const paths = Array.from({ length: 3000 }, (_, n) => `many/${n}`)
  const nodes = new Map([node('many', 'directory'), ...paths.map(path => node(path)), node('z')].map(n => [n.path, n]))
  const files = {
    nodes,
    childIndex: new Map([
      [null, ['many', 'z']],
      ['many', paths],
    ]),
    refresh: () => {},
  }
  const editorView = { expandedPaths: new Set(['many']), ownFolders: new Set(), unsavedPaths: [], discardText: vi.fn() }
  const taskView = { editorView, tabManager: { entries: new Map() } }
  const view = new FileTreeView({ workspace: { files }, taskView } as unknown as ProvisionedTask)
  view.selectedPaths.replace(paths)
  view.setFocusedPath('many/7')
  const counts: number[] = []
  onTestFinished(autorun(() => void counts.push(view.selectedPaths.size)))

  modalRegistry.confirmActionModal = createModal(() => null)
  view.askToDelete(paths)
  ;(modalStore.activeModalArgs as { onSuccess(): void }).onSuccess()
  await vi.waitFor(() => expect(editorView.discardText).toHaveBeenCalledTimes(3000))
  expect(counts).toEqual([3000, 0])
  expect(view.focusedPath).toBe('z')
})

test('a search finds files and folders by name in all folders, or by a part of their path', () => {
  const nodes = new Map(
    [node('x/README.md'), node('x/reader', 'directory'), node('read/me')].map(each => [each.path, each]),
  )
  expect(searchNodes(nodes, 'rEaD').map(({ name }) => name)).toEqual(['reader', 'README.md'])
  expect(searchNodes(nodes, 'X/re').map(({ path }) => path)).toEqual(['x/reader', 'x/README.md'])
  expect(searchNodes(nodes, 'read/').map(({ path }) => path)).toEqual(['read/me'])
})

test('a path is only unlisted once all folders above it have loaded', () => {
  const nodes = new Map(ROWS.map(each => [each.path, each]))
  const missing = (path: string, ...loaded: string[]) => isUnlisted(path, { nodes, loadedPaths: new Set(loaded) })
  expect(missing('src/in/a', '', 'src', 'src/in')).toBe(false)
  expect([missing('src/in/b', '', 'src'), missing('src/in/b', '', 'src', 'src/in')]).toEqual([false, true])
  expect([missing('gone/deep/b'), missing('gone/deep/b', '')]).toEqual([false, true])
})
