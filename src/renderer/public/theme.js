// Runs before everything else, so that the first frame already has its colours.
try {
  const cached = JSON.parse(localStorage.getItem('tolvan-theme') ?? 'null')
  const dark = matchMedia('(prefers-color-scheme: dark)').matches
  const theme = cached === 'volight' || cached === 'vodark' ? cached : dark ? 'vodark' : 'volight'
  const root = document.documentElement
  root.classList.add(theme)
  // The first frame waits for the style sheet, which names the colour of the window's bar.
  requestAnimationFrame(() => {
    const bar = document.querySelector('meta[name=theme-color]')
    bar.content = getComputedStyle(root).getPropertyValue('--background')
  })
} catch {
  // The page sets a class of its own once it knows the settings.
}
