import { vi } from 'vitest'

// For tests of the window with elements that watch their size. The tests have no layout, so no size ever changes.
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
)
