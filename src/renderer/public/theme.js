// Runs before all other scripts, so that the first frame has the right colours.
try {
  const cached = JSON.parse(localStorage.getItem('tolvan-theme') ?? 'null')
  const dark = matchMedia('(prefers-color-scheme: dark)').matches
  const theme = cached === 'volight' || cached === 'vodark' ? cached : dark ? 'vodark' : 'volight'
  const root = document.documentElement
  root.classList.add(theme)
  // In an animation frame, because the style sheet with the title bar's colour has loaded by then.
  requestAnimationFrame(() => {
    const bar = document.querySelector('meta[name=theme-color]')
    bar.content = getComputedStyle(root).getPropertyValue('--background')
  })
} catch {
  // The page sets the theme's class itself once the settings have loaded.
}
