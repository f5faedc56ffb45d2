/** A pull request's number. 0 means that it is unknown. */
export function PrNumberBadge({ number }: { number: number }) {
  return <span className="shrink-0 font-mono text-caption text-foreground-passive">#{number}</span>
}
