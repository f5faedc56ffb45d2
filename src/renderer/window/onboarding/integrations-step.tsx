import { ModalRenderer } from '../../core/modal-host/index.ts'
import { IntegrationsCard } from '../../settings/integrations/index.ts'
import { StepButton, StepPage, type StepProps } from './step-page.tsx'

export function IntegrationsStep({ onComplete }: StepProps) {
  return (
    <StepPage
      title="Connect your tools"
      text="Link the services you work with. You can always do this later in Settings."
      footer={
        <>
          <StepButton onClick={() => onComplete()}>Continue</StepButton>
          <StepButton variant="ghost" size="default" onClick={() => onComplete()}>
            Skip for now
          </StepButton>
        </>
      }
    >
      <div className="[@media(height<640px)]:[&_li]:py-2">
        <IntegrationsCard />
      </div>
      {/* The workspace, which usually shows the dialogs, is not there yet. */}
      <ModalRenderer />
    </StepPage>
  )
}
