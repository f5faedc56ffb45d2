// Runs before everything else, so that the first frame already has its colours.
try {
  const cached = JSON.parse(localStorage.getItem('tolvan-theme') ?? 'null')
  const dark = matchMedia('(prefers-color-scheme: dark)').matches
  const theme = cached === 'volight' || cached === 'vodark' ? cached : dark ? 'vodark' : 'volight'
  document.documentElement.classList.add(theme)
} catch {
  // The page sets a class of its own once it knows the settings.
}
