import { afterEach, expect, test, vi } from 'vitest'

import { stopAsking } from '../../core/focus/index.ts'
import { focusSidebarList } from './sidebar-keyboard.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  document.body.replaceChildren()
})

const LIST = '<div role="tree"><div role="treeitem" tabindex="0" title="a.txt"></div></div>'

test.each([
  { what: 'nothing', act: () => {}, focused: 'a.txt' },
  { what: 'a click elsewhere', act: stopAsking, focused: 'Message' },
])('after $what while the list loads, $focused has the focus', ({ act, focused }) => {
  let frame = () => {}
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => (frame = draw))
  document.body.innerHTML = `<input title="Message">
    <aside><div data-slot="sidebar-panel"><p aria-busy="true"></p></div></aside>`
  focusSidebarList()
  frame()
  // What has the focus by itself, such as a file that has loaded meanwhile, does not matter.
  document.querySelector('input')!.focus()
  act()
  frame()
  document.querySelector('aside div')!.innerHTML = LIST
  frame()
  expect(document.activeElement?.getAttribute('title')).toBe(focused)
})
