/*
 * Lets the person choose between two work modes, each drawn as a choice with a short summary and a
 * tooltip that explains it at length. The current mode comes from useWorkMode, and a press hands
 * the new one to setWorkMode. The card holds no state itself, so the mark follows the setting and
 * not the press.
 */
import { Briefcase, CodeXml, type LucideIcon } from 'lucide-react'

import { PRODUCT_NAME } from '#shared/product.ts'

import { useWorkMode, type WorkMode } from '../../core/settings/index.ts'
import { cn, Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../../core/ui/index.ts'
import { Choice, ChoiceCard } from '../setting-cards/index.ts'

/**
 * One provider surrounds both choices, so they share this delay.
 */
const TOOLTIP_DELAY_MS = 400

/**
 * The summary is always visible inside the choice, while the details appear only in the tooltip.
 * The value is what gets stored through setWorkMode, and it is also the React key.
 */
const MODES: { value: WorkMode; icon: LucideIcon; label: string; summary: string; details: string }[] = [
  {
    value: 'dev',
    icon: CodeXml,
    label: 'For coding',
    summary: 'More technical detail and control',
    details:
      'Full access to git branches, worktrees, pull requests, diff stats, and advanced project settings. Best for developers who want complete control over their workflow.',
  },
  {
    value: 'everyday',
    icon: Briefcase,
    label: 'For everyday work',
    summary: 'Same power, less technical detail',
    details:
      'Hides git concepts, branches, and pull requests. You can still save your work and restore previous versions — just without the technical jargon. Best for entrepreneurs and non-developers.',
  },
]

export function WorkModeCard() {
  const { workMode, isLoading, setWorkMode } = useWorkMode()
  return (
    <ChoiceCard
      title="Work mode"
      description={`Choose how much technical detail ${PRODUCT_NAME} shows.`}
      className="grid-cols-[repeat(auto-fit,minmax(min(208px,100%),1fr))]"
    >
      <TooltipProvider delay={TOOLTIP_DELAY_MS}>
        {MODES.map(({ value, icon: Icon, label, summary, details }) => {
          // While the setting is loading, neither mode is marked, so that a mode which may not be
          // the person's own does not appear as chosen. The icon color, the ring and the pressed
          // state all depend on this one value.
          const isChosen = !isLoading && value === workMode
          // The trigger renders as the Choice itself, so one element both opens the tooltip and
          // takes the press.
          return (
            <Tooltip key={value}>
              <TooltipTrigger
                render={
                  <Choice
                    pressed={isChosen}
                    onPressedChange={() => setWorkMode(value)}
                    className="justify-start px-3 py-2 text-left"
                  />
                }
              >
                <Icon className={cn('size-4', isChosen && 'text-accent')} />
                <span className="min-w-0 flex-1">
                  <span className="block truncate font-medium text-foreground">{label}</span>
                  <span className="block text-small text-foreground-muted">{summary}</span>
                </span>
                <span
                  className={cn(
                    'flex size-4 shrink-0 items-center justify-center rounded-full border border-border-mark',
                    isChosen && 'border-accent after:size-2 after:rounded-full after:bg-accent',
                  )}
                />
              </TooltipTrigger>
              <TooltipContent side="bottom">{details}</TooltipContent>
            </Tooltip>
          )
        })}
      </TooltipProvider>
    </ChoiceCard>
  )
}
