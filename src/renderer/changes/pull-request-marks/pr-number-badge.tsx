/** A pull request's number. The code host counts from 1; 0 stands for one that it did not tell. */
export function PrNumberBadge({ number }: { number: number }) {
  return <span className="shrink-0 font-mono text-caption text-foreground-passive">#{number}</span>
}
