import type { ComponentProps, ReactNode } from 'react'

import { cn } from '../../core/ui/index.ts'

/** Below this width of a page, its tabs are in a row above the content. */
const WIDE = {
  frame: '@min-[720px]:flex-row @min-[720px]:gap-10 @min-[720px]:px-6 @min-[720px]:pt-8',
  tabs: '@min-[720px]:ml-0 @min-[720px]:w-40 @min-[720px]:flex-col',
}

/** A page in the middle of its view. Its content fills the height and scrolls by itself. */
export function Page({ tabs, children }: { tabs?: ReactNode; children: ReactNode }) {
  return (
    <div data-tabbed={tabs ? '' : undefined} className="group/page @container flex min-h-0 flex-1">
      <div className={cn('mx-auto flex w-full max-w-[1108px] min-w-0 flex-col gap-3 px-4 pt-3', WIDE.frame)}>
        {tabs}
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">{children}</div>
      </div>
    </div>
  )
}

interface PageTabsProps<T extends string> {
  /** The accessible name of the list. */
  label: string
  /** The name of each tab, by its id. */
  tabs: Partial<Record<T, string>>
  /** Can be another one than those in `tabs`, if it was stored by another version. */
  current: string
  onChange: (tab: T) => void
}

export function PageTabs<T extends string>({ label, tabs, current, onChange }: PageTabsProps<T>) {
  return (
    <nav aria-label={label} className={cn('-ml-2 flex shrink-0', WIDE.tabs)}>
      {(Object.entries(tabs) as [T, string][]).map(([tab, name]) => (
        <PageTab key={tab} isCurrent={tab === current} onClick={() => onChange(tab)}>
          {name}
        </PageTab>
      ))}
    </nav>
  )
}

export function PageTab({
  isCurrent = false,
  className,
  ...props
}: ComponentProps<'button'> & { isCurrent?: boolean }) {
  return (
    <button
      type="button"
      aria-current={isCurrent ? 'page' : undefined}
      className={cn(
        'h-7 rounded-control px-2 text-left text-foreground-muted transition-colors hover:bg-hover',
        isCurrent && 'bg-selected text-foreground hover:bg-selected',
        className,
      )}
      {...props}
    />
  )
}

interface PageHeaderProps {
  title: string
  description: string
  /** Shown beside the title if there is room. */
  mark?: ReactNode
  /** The language of the description, if it is not English. */
  lang?: string
}

export function PageHeader({ title, description, mark, lang }: PageHeaderProps) {
  return (
    // In a narrow window the title is only for screen readers, because the page's tab already shows it.
    <header className="shrink-0 pb-5 @max-[720px]:group-data-tabbed/page:sr-only">
      <h1 className="flex items-center gap-1 text-page font-medium">
        {title} {mark && <span className="hidden @min-[720px]:inline">{mark}</span>}
      </h1>
      <p lang={lang} className="text-foreground-muted">
        {description}
      </p>
    </header>
  )
}
