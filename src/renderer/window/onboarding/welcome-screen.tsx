import { Button } from '../../core/ui/index.ts'
import { TolvanMark } from './tolvan-mark.tsx'

/** Each part rises a moment after the one above it. */
const RISE = 'animate-rise motion-reduce:animate-none'

const BANNER = {
  background: [
    'radial-gradient(circle, color-mix(in srgb, var(--foreground) 40%, transparent) 2.5px, transparent 3px) top center / 28px 28px',
    'radial-gradient(60% 80% at 50% 100%, var(--accent), transparent)',
  ].join(),
  mask: 'linear-gradient(transparent 30%, rgb(0 0 0 / 40%) 60%, rgb(0 0 0 / 80%))',
}

/** Greets the person after the first start, over the workspace. */
export function WelcomeScreen({ onGetStarted }: { onGetStarted: () => void }) {
  return (
    <main className="fixed inset-0 z-40 grid place-items-center overflow-hidden bg-background">
      <div aria-hidden className="absolute inset-x-0 top-2/5 bottom-0 opacity-40" style={BANNER} />
      <div className="relative flex flex-col items-center">
        <span
          role="img"
          aria-label="Tolvan"
          // The icon is white in both themes.
          className={`volight ${RISE} flex size-16 items-center justify-center rounded-[16px] bg-background-1 shadow-popup [animation-delay:0.7s]`}
        >
          <TolvanMark className="h-9" />
        </span>
        <h1 className={`${RISE} mt-5 mb-6 text-greeting font-medium tracking-[-0.02em] [animation-delay:1s]`}>
          Welcome.
        </h1>
        <div className={`${RISE} [animation-delay:1.3s]`}>
          <Button
            autoFocus
            size="sm"
            className="transition-[scale,background-color] duration-100 ease-in-out hover:scale-102 active:scale-97 motion-reduce:transition-none dark:bg-foreground dark:text-background dark:not-disabled:hover:bg-foreground-muted"
            onClick={onGetStarted}
          >
            Start shipping
          </Button>
        </div>
      </div>
    </main>
  )
}
