/*
 * Drives the folder field through one long session against a fake host, so each step relies on the
 * text, the open state and the listing left by the step before. The fake answers 'ssh.listFiles'
 * from a small table of folders, and the test checks the heading and the options after each
 * change.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import { RemoteDirectorySelector } from './index.ts'

const FOLDERS: Record<string, string[]> = {
  '/home/ada': ['app', 'notes'],
  '/home/ada/app': ['src'],
  '/srv': ['data'],
}

/**
 * Holds the value as a form would, since the field rewrites "~" through onChange and has to get
 * the new text back.
 */
function Selector() {
  const [path, setPath] = useState('')
  return <RemoteDirectorySelector aria-label="Folder" connectionId="box" value={path} onChange={setPath} />
}

test('the list begins at home, knows "~", and always shows the folders of the path above it', async () => {
  const main = connectMainProcess({
    'ssh.listFiles': ({ path: asked }) => {
      // Answers with the absolute path, from which the field learns where home is.
      const path = asked.replace('~', '/home/ada')
      const folder = FOLDERS[path]
      if (!folder) throw new Error('No such file')
      const details = { type: 'directory', size: 0, modifiedAt: 0 } as const
      return { path, entries: folder.map(name => ({ ...details, name, path: `${path}/${name}` })) }
    },
  })
  render(<Selector />)
  const field = screen.getByRole<HTMLInputElement>('combobox')
  const shows = (path: string, ...names: string[]) =>
    vi.waitFor(() => {
      expect(screen.getByText(path)).toBeTruthy()
      expect(screen.queryAllByRole('option').map(option => option.textContent)).toEqual(names)
    })
  const type = (text: string) => act(() => void fireEvent.change(field, { target: { value: text } }))

  act(() => void fireEvent.keyDown(field, { key: 'Enter' }))
  type('a')
  await shows('/home/ada', 'app')
  type('~/app/')
  await shows('/home/ada/app', 'src')
  expect(field.value).toBe('/home/ada/app/')

  // A whole path that is pasted opens the list.
  act(() => void fireEvent.keyDown(field, { key: 'Escape' }))
  // The folder is /srv, and "d" is the beginning of a name in it, so "data" stays in the list.
  act(() => void fireEvent.input(field, { target: { value: '/srv/d' }, inputType: 'insertFromPaste' }))
  await shows('/srv', 'data')
  type('~/app/')
  await shows('/home/ada/app', 'src')

  // While the answer is held back, the request has gone out but the heading must not name /srv
  // yet: path and entries change together.
  const { release } = main.hold('ssh.listFiles')
  type('/srv/')
  await vi.waitFor(() => expect(main.asked('ssh.listFiles')).toContainEqual([{ connectionId: 'box', path: '/srv' }]))
  expect(screen.queryByText('/srv')).toBeNull()
  release()
  await shows('/srv', 'data')
  // Same folder as before, so the listing stays and just the filter changes, here to no match.
  type('/srv/x')
  await shows('/srv')
  type('/gone/')
  await vi.waitFor(() => expect(screen.getByText(/No such file/)).toBeTruthy())
})
