import { forgetStoppingTab, recordStoppingTab, type ShownTab } from './stopping-tab-record.ts'

/** Much longer than the window is ever busy with one thing. */
const SILENCE_MS = 8000

let timer: ReturnType<typeof setTimeout> | undefined
let isRecorded = false

// Each message is a sign of life from the window while it shows this tab.
addEventListener('message', ({ data: tab }: MessageEvent<ShownTab | undefined>) => {
  clearTimeout(timer)
  if (isRecorded) void forgetStoppingTab()
  isRecorded = false
  if (!tab) return
  timer = setTimeout(() => {
    isRecorded = true
    void recordStoppingTab(tab)
  }, SILENCE_MS)
})
