import { Briefcase, CodeXml, type LucideIcon } from 'lucide-react'
import { useState } from 'react'

import { useWorkMode, type WorkMode } from '../../core/settings/index.ts'
import devDrawing from './dev-drawing.svg?raw'
import { Drawing } from './drawing.tsx'
import everydayDrawing from './everyday-drawing.svg?raw'
import { StepButton, StepPage, type StepProps } from './step-page.tsx'

const OPTIONS: { id: WorkMode; icon: LucideIcon; label: string; description: string; drawing: string }[] = [
  {
    id: 'dev',
    icon: CodeXml,
    label: 'Dev mode',
    description: 'Git, branches, PRs, diff stats and advanced options.',
    drawing: devDrawing,
  },
  {
    id: 'everyday',
    icon: Briefcase,
    label: 'Everyday work',
    description: 'Simplified interface, no technical jargon.',
    drawing: everydayDrawing,
  },
]

export function WorkModeStep({ onComplete }: StepProps) {
  const { workMode, setWorkMode } = useWorkMode()
  const [chosen, setChosen] = useState(workMode)
  const proceed = () => {
    setWorkMode(chosen)
    onComplete(chosen)
  }
  return (
    <StepPage
      title="How will you use Tolvan?"
      text="This sets how the interface appears. You can change it anytime in Settings."
      footer={<StepButton onClick={proceed}>Continue</StepButton>}
    >
      <div className="grid grid-cols-2 gap-2">
        {OPTIONS.map(({ id, icon: Icon, label, description, drawing }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === chosen}
            className="group flex flex-col rounded-panel border border-border-control p-4 text-left text-foreground-muted transition-colors hover:bg-hover aria-pressed:border-accent aria-pressed:inset-ring aria-pressed:inset-ring-accent"
            onClick={() => setChosen(id)}
          >
            <Drawing markup={drawing} className="mb-4 w-full rounded-control" />
            <span className="mb-1 flex w-full items-center gap-2 font-medium text-foreground">
              <Icon className="size-4 group-aria-pressed:text-accent" />
              <span className="flex-1">{label}</span>
              <span
                aria-hidden
                className="flex size-4 items-center justify-center rounded-full border border-border-mark group-aria-pressed:border-accent group-aria-pressed:before:size-2 group-aria-pressed:before:rounded-full group-aria-pressed:before:bg-accent"
              />
            </span>
            <span className="text-small text-pretty">{description}</span>
          </button>
        ))}
      </div>
    </StepPage>
  )
}
