const DIMMED = 'fill-foreground/24'
const COLOURS = ['', '', '', DIMMED, '', DIMMED, DIMMED, '', DIMMED, DIMMED, 'fill-accent', DIMMED]

/** The product's mark, in the colours of the theme. */
export function TolvanMark({ className }: { className: string }) {
  return (
    <svg viewBox="0 0 28 38" aria-hidden className={className}>
      {COLOURS.map((colour, index) => (
        <circle
          key={index}
          cx={4 + 10 * (index % 3)}
          cy={4 + 10 * Math.floor(index / 3)}
          r="3.5"
          className={colour || 'fill-foreground'}
        />
      ))}
    </svg>
  )
}
