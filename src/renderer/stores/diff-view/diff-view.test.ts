import { observable, runInAction } from 'mobx'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import { commitRef, gitRefToString, HEAD_MODE, type FileChange } from '#shared/git.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import type { GitStore } from '../git/index.ts'
import type { PrStore } from '../pull-requests/index.ts'
import { DiffTabLifecycleStore, DiffViewStore, type DiffComparison, type DiffTarget } from './index.ts'
import { NOTHING_TYPED } from './testing.ts'

const HEAD = commitRef('HEAD')

/** Fake git and pull-request stores, which a test changes through the returned functions. */
function makeSources() {
  const git = observable({
    hasData: false,
    headCommit: undefined as string | undefined,
    isLoading: true,
    error: undefined as string | undefined,
    unstagedFileChanges: [] as FileChange[],
    stagedFileChanges: [] as FileChange[],
    isBranchPublished: false,
  })
  const pr = observable({
    pullRequests: observable.array<PullRequest>(),
    files: observable.map<string, FileChange[]>(),
    get currentPr() {
      return this.pullRequests[0]
    },
  })
  const changes = (paths: string) =>
    paths.split('').map((path): FileChange => ({
      path,
      status: 'modified',
      additions: 1,
      deletions: 0,
      kind: path === 'S' ? 'submodule' : undefined,
    }))
  return {
    git: git as unknown as GitStore,
    pr: Object.assign(pr, {
      getFiles: ({ url }: PullRequest) => ({ data: pr.files.get(url) ?? null }),
    }) as unknown as PrStore,
    checkOut: (headCommit: string) => runInAction(() => Object.assign(git, { headCommit })),
    /** Sets the changed files. Each letter is a file. */
    status: (unstaged: string, staged: string, headCommit = git.headCommit) =>
      runInAction(() =>
        Object.assign(git, {
          hasData: true,
          headCommit,
          isLoading: false,
          unstagedFileChanges: changes(unstaged),
          stagedFileChanges: changes(staged),
        }),
      ),
    publish: () => runInAction(() => (git.isBranchPublished = true)),
    request: (number: number, status: PullRequest['status'], files?: string) =>
      runInAction(() => {
        const url = `pull/${number}`
        if (files !== undefined) pr.files.set(url, changes(files))
        pr.pullRequests.replace([{ url, identifier: `#${number}`, status } as PullRequest])
      }),
  }
}

let sources: ReturnType<typeof makeSources>
let view: DiffViewStore
beforeEach(() => {
  sources = makeSources()
  view = new DiffViewStore(sources.git, sources.pr, NOTHING_TYPED)
  return () => view.dispose()
})

const target = (path: string, group: DiffTarget['group']): DiffTarget => ({
  path,
  group,
  type: group === 'disk' ? 'disk' : 'git',
  originalRef: HEAD,
})

test('the shown file follows its changes, or is replaced by the next one', () => {
  const { status } = sources
  const shown = () => view.activeFile && `${view.activeFile.group} ${view.activeFile.path}`
  expect(shown()).toBeNull()
  status('', 'x')
  expect(shown()).toBe('staged x')
  status('abc', 'x')
  expect(shown()).toBe('disk a')
  view.setActiveFile(target('b', 'disk'))
  const steps: [unstaged: string, staged: string, shown: string | null][] = [
    ['ac', 'bx', 'staged b'],
    ['abc', 'x', 'disk b'],
    ['ac', 'x', 'disk c'],
    ['a', 'x', 'disk a'],
    ['', 'x', 'staged x'],
    ['', '', null],
  ]
  for (const [unstaged, staged, expected] of steps) {
    status(unstaged, staged)
    expect([unstaged, staged, shown()]).toEqual([unstaged, staged, expected])
  }
  view.setActiveFile(target('z', 'git'))
  expect(shown()).toBe('git z')
})

test('the lists expand and collapse as they fill and empty, unless that is suppressed', () => {
  const { status, request } = sources
  const { changesView } = view
  const open = () =>
    Object.entries(changesView.expandedSections)
      .flatMap(([section, isOpen]) => (isOpen ? section : []))
      .join()
  expect(open()).toBe('unstaged,staged,pullRequests')
  status('', '')
  expect(open()).toBe('unstaged')
  status('a', '')
  request(1, 'open')
  expect(open()).toBe('unstaged,pullRequests')
  changesView.suppressNextAutoExpand('staged')
  status('', 'a')
  expect(open()).toBe('pullRequests')
  status('a', '')
  status('', 'a')
  expect(open()).toBe('staged,pullRequests')

  changesView.toggleExpanded('staged')
  view.setActiveFile(target('a', 'staged'))
  status('', 'ab')
  expect(open()).toBe('pullRequests')
  view.setActiveFile(target('b', 'staged'))
  expect(open()).toBe('staged,pullRequests')
})

test('files that leave a list are no longer selected there', () => {
  const { changesView } = view
  sources.status('abc', 'x')
  changesView.toggleUnstagedItem('a')
  expect(changesView.unstagedSelectionState).toBe('partial')
  changesView.toggleAllUnstaged()
  expect(changesView.unstagedSelectionState).toBe('all')
  changesView.toggleUnstagedItem('b')
  sources.status('bc', 'ax')
  expect([...changesView.unstagedSelection]).toEqual(['c'])
  changesView.toggleAllStaged()
  changesView.toggleAllStaged()
  expect(changesView.stagedSelectionState).toBe('none')

  expect(changesView.hasJustLostSelection()).toBe(false)
  sources.status('b', 'x')
  expect(changesView.hasJustLostSelection()).toBe(true)
  vi.spyOn(performance, 'now').mockReturnValueOnce(performance.now() + 500)
  expect(changesView.hasJustLostSelection()).toBe(false)
})

test('the person’s choices are kept, and defaults still follow the task', () => {
  const { request, publish } = sources
  expect([view.effectiveCommitAction, view.effectivePrTab]).toEqual(['commit', 'commits'])
  request(1, 'open')
  publish()
  expect([view.effectiveCommitAction, view.effectivePrTab]).toEqual(['commit-push', 'files'])
  view.setPrTab('checks')
  request(1, 'merged')
  expect(view.effectivePrTab).toBe('checks')
  request(2, 'closed')
  expect(view.prTab).toBe('commits')

  view.setActiveFile(target('a', 'disk'))
  const saved = JSON.parse(JSON.stringify(view.snapshot)) as typeof view.snapshot
  expect(saved).toEqual({
    diffStyle: 'unified',
    viewMode: 'file',
    activeFile: target('a', 'disk'),
    commitAction: null,
    prTab: 'commits',
  })
  // After a restart, the pull requests load later than the saved view.
  const later = makeSources()
  const restored = new DiffViewStore(later.git, later.pr, NOTHING_TYPED)
  onTestFinished(() => restored.dispose())
  restored.restoreSnapshot({ ...saved, diffStyle: 'split', commitAction: 'commit', prTab: 'checks' })
  later.request(2, 'open')
  expect(restored).toMatchObject({ diffStyle: 'split', effectiveCommitAction: 'commit', prTab: 'checks' })
  later.request(3, 'open')
  expect(restored.prTab).toBe('files')
  restored.restoreSnapshot({ activeFile: { ...target('b', 'git'), originalRef: HEAD_MODE } })
  expect(restored.activeFileOverride).toEqual(target('a', 'disk'))
})

/** Fake tabs, written as "group path". */
function openTabs(...names: string[]) {
  const entries = names.map((name, index) => {
    const [diffGroup, path] = name.split(' ') as [DiffTarget['group'], string]
    const tab = { kind: 'diff' as const, tabId: String(index), path, diffGroup, originalRef: HEAD }
    return [tab.tabId, { ...tab, ...(diffGroup === 'pr' && { prNumber: 1 }) }] as const
  })
  const tabs = observable({
    entries: observable.map(entries),
    tabOrder: observable.array(entries.map(([id]) => id)),
    activeTabId: '',
    get activeDiffEntry() {
      return this.entries.get(this.activeTabId)
    },
    transitionDiffTab(id: string, comparison: DiffComparison) {
      Object.assign(this.entries.get(id)!, comparison)
    },
    dropTab(id: string) {
      this.tabOrder.remove(id)
      this.entries.delete(id)
    },
  })
  const lifecycle = new DiffTabLifecycleStore(tabs, sources.git, sources.pr, view)
  onTestFinished(() => lifecycle.dispose())
  return {
    shown: () => tabs.tabOrder.map(id => `${id} ${tabs.entries.get(id)!.diffGroup} ${tabs.entries.get(id)!.path}`),
    activate: (id: string) => runInAction(() => (tabs.activeTabId = id)),
    refs: (id: string) => {
      const { originalRef, modifiedRef } = tabs.entries.get(id)! as DiffComparison
      return [originalRef, modifiedRef].map(ref => ref && gitRefToString(ref))
    },
  }
}

test('the diff that is shown goes on with what others have committed, and closes otherwise', async () => {
  const { status, checkOut, git } = sources
  const isChangedByOthers = vi.fn((path: string) => Promise.resolve(path !== 'd'))
  Object.assign(git, { isChangedByOthers })
  checkOut('c0')
  status('abcde', '')
  const { shown, activate, refs } = openTabs('disk a', 'disk b', 'disk c', 'disk d', 'disk e', 'git e')
  activate('0')
  // An earlier commit left the file changed, so it is not the one that takes the changes away.
  checkOut('c1')
  status('cde', '', 'c2')
  expect(shown()).toEqual(['0 git a', '2 disk c', '3 disk d', '4 disk e', '5 git e'])
  expect(refs('0')).toEqual(['c1', 'c2'])
  expect(isChangedByOthers).toHaveBeenCalledWith('a', 'c1', 'c2')
  // Discarded, or committed by the person, whose commit is shown before git has told its id.
  activate('2')
  status('de', '')
  expect(shown()).toEqual(['0 git a', '3 disk d', '4 disk e', '5 git e'])
  // Discarded while other files were committed.
  activate('3')
  status('e', '', 'c3')
  await vi.waitFor(() => expect(shown()).toEqual(['0 git a', '4 disk e', '5 git e']))
  // The next commit of a file takes the place of the last one.
  activate('4')
  status('', '', 'c4')
  expect(shown()).toEqual(['0 git a', '4 git e'])
})

test.each([
  { what: 'still seems to be there when it is committed is shown in its commit', seen: ['a'], expected: ['0 git a'] },
  { what: 'was made after the commit of an agent closes when the person commits it', seen: ['', ''], expected: [] },
])('a change that $what', ({ seen, expected }) => {
  const { status, checkOut, git } = sources
  Object.assign(git, { isChangedByOthers: async () => true })
  checkOut('c0')
  const { shown, activate } = openTabs('disk a')
  status('a', '')
  activate('0')
  for (const staged of seen) status('a', staged, 'c1')
  status('', '', 'c1')
  expect(shown()).toEqual(expected)
})

test('a submodule that an agent has committed closes its tab, since it has no lines', () => {
  sources.checkOut('c0')
  sources.status('S', '')
  const { shown, activate } = openTabs('disk S')
  activate('0')
  sources.status('', '', 'c1')
  expect(shown()).toEqual([])
})

test('a diff tab moves with its file, and closes when there is no change left', () => {
  const { status, request } = sources
  const { shown, activate } = openTabs('disk a', 'staged b', 'disk b', 'git z', 'pr p', 'pr q')
  // After a restart the changes are not known yet, so no tab may close.
  expect(shown()).toHaveLength(6)
  status('ab', 'b')
  expect(shown()).toHaveLength(6)
  status('b', 'ab')
  expect(shown().slice(0, 3)).toEqual(['0 staged a', '1 staged b', '2 disk b'])
  // The file's tab in the other list is already open.
  status('', 'ab')
  expect(shown().slice(0, 3)).toEqual(['0 staged a', '1 staged b', '3 git z'])
  status('a', '')
  request(1, 'open')
  expect(shown()).toEqual(['0 disk a', '3 git z', '4 pr p', '5 pr q'])
  request(1, 'open', 'p')
  expect(shown()).toEqual(['0 disk a', '3 git z', '4 pr p'])

  activate('4')
  expect(view.activeFile).toMatchObject({ group: 'pr', type: 'git', path: 'p', prNumber: 1 })
  request(2, 'open')
  expect(shown()).toEqual(['0 disk a', '3 git z'])
})
