import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { useRef } from 'react'
import { createPortal } from 'react-dom'
import { afterEach, expect, test, vi } from 'vitest'

import { useVirtualRows } from './index.ts'

const ROW_HEIGHT = 20
vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(5 * ROW_HEIGHT)

afterEach(cleanup)

function List({ names }: { names: string[] }) {
  const list = useRef<HTMLDivElement>(null)
  const { virtual, stop, keyboard } = useVirtualRows({ list, keys: names, rowHeight: ROW_HEIGHT, overscan: 1 })
  return (
    <div ref={list}>
      <ul {...keyboard}>
        {virtual.getVirtualItems().map(({ index, key }) => (
          <li key={key} data-row={key}>
            <button data-row-name tabIndex={index === stop ? 0 : -1}>
              {key}
            </button>
            <span
              role="checkbox"
              aria-checked={false}
              aria-label={`Select ${key}`}
              tabIndex={index === stop ? 0 : -1}
            />
          </li>
        ))}
        {createPortal(<button role="menu">Menu</button>, document.body)}
      </ul>
      <input aria-label="Elsewhere" />
    </div>
  )
}

const focused = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent
const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key })

test('the arrow keys move between the rows’ names or between their checkboxes, but not in a menu', () => {
  render(<List names={['a', 'b', 'c']} />)
  screen.getByRole('button', { name: 'a' }).focus()
  press('ArrowDown')
  expect(focused()).toBe('b')
  screen.getByRole('checkbox', { name: 'Select b' }).focus()
  press('End')
  expect(focused()).toBe('Select c')
  press('ArrowDown')
  expect(focused()).toBe('Select c')
  screen.getByRole('menu').focus()
  press('Home')
  expect(focused()).toBe('Menu')
})

test('when the focused row is removed, the one in its place gets the focus, unless it has moved elsewhere', () => {
  const { rerender } = render(<List names={['a', 'b', 'c', 'd', 'e']} />)
  screen.getByRole('button', { name: 'c' }).focus()
  rerender(<List names={['b', 'c', 'd', 'e']} />)
  expect(focused()).toBe('c')
  rerender(<List names={['b', 'd', 'e']} />)
  expect(focused()).toBe('d')

  screen.getByRole('menu').focus()
  rerender(<List names={['b', 'e']} />)
  expect(focused()).toBe('e')

  screen.getByRole('button', { name: 'e' }).blur()
  screen.getByRole('textbox').focus()
  rerender(<List names={['b']} />)
  expect(focused()).toBe('Elsewhere')

  // A menu that does not belong to the list.
  screen.getByRole('button', { name: 'b' }).focus()
  screen.getByRole('textbox').focus()
  screen.getByRole('menu').focus()
  rerender(<List names={['f']} />)
  expect(focused()).toBe('Menu')
})

test('a dialog keeps the focus while it is open, even if its row is removed', async () => {
  const { rerender } = render(<List names={['a', 'b']} />)
  const dialog = screen.getByRole('menu')
  dialog.role = 'dialog'
  dialog.dataset.open = ''
  screen.getByRole('button', { name: 'a' }).focus()
  dialog.focus()
  rerender(<List names={['b']} />)
  expect(focused()).toBe('Menu')
  delete dialog.dataset.open
  await vi.waitFor(() => expect(focused()).toBe('b'))
})
