import type { ReactNode } from 'react'

import type { WorkMode } from '../../core/settings/index.ts'
import { Button, cn, type ButtonProps } from '../../core/ui/index.ts'

export interface StepProps {
  /** Call this when the person has finished the step, with the work mode if it was chosen there. */
  onComplete: (workMode?: WorkMode) => void
}

interface StepPageProps {
  /** The language of the texts, where it is not English. */
  lang?: string
  /** Shown above the title. */
  top?: ReactNode
  title: string
  text: ReactNode
  children?: ReactNode
  /** The buttons that lead on. */
  footer: ReactNode
}

function StepHeader({
  top,
  title,
  text,
  className,
}: Pick<StepPageProps, 'top' | 'title' | 'text'> & { className?: string }) {
  return (
    <header className={cn('shrink-0 text-center text-balance text-foreground-muted', className)}>
      {top}
      <h1 className="mb-1 text-page font-medium tracking-[-0.01em] text-foreground">{title}</h1>
      {text && <p>{text}</p>}
    </header>
  )
}

/** Title, buttons and dots keep their places from step to step. If the window is low, the buttons stay in sight. */
export function StepPage({ lang, children, footer, ...header }: StepPageProps) {
  return (
    <div lang={lang} className="flex flex-[1_0_auto] flex-col">
      <StepHeader {...header} />
      <div className="flex flex-[1_0_auto] flex-col justify-center py-6 [@media(height<640px)]:py-4">{children}</div>
      <footer className="sticky bottom-0 flex shrink-0 flex-col items-center gap-2 bg-background-1 pb-10 before:pointer-events-none before:absolute before:inset-x-0 before:-top-4 before:h-4 before:bg-linear-to-b before:from-transparent before:to-background-1">
        {footer}
      </footer>
    </div>
  )
}

/** For a step that has nothing but its buttons. */
export function ShortStepPage({ lang, children, footer, ...header }: StepPageProps) {
  return (
    <div lang={lang} className="flex flex-[1_0_auto] flex-col items-center justify-center py-6">
      <StepHeader {...header} className="mb-7" />
      {children}
      <div className="flex w-full flex-col items-center gap-2">{footer}</div>
    </div>
  )
}

export function StepButton({ className, ...props }: ButtonProps) {
  return <Button size="lg" className={cn('w-full max-w-90', className)} {...props} />
}
