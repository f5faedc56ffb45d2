import { Drawing } from './drawing.tsx'
import { StepButton, StepPage, type StepProps } from './step-page.tsx'
import windowDrawing from './window-drawing.svg?raw'

export function WelcomeStep({ onComplete }: StepProps) {
  return (
    <StepPage
      lang="pt-BR"
      title="Bem-vindo ao Tolvan."
      text="O Tolvan existe para ajudar empreendedores técnicos a orquestrar seus agentes de IA em um ambiente centralizado e automatizado — do desenvolvimento ao deploy, com múltiplos agentes rodando em paralelo."
      footer={<StepButton onClick={() => onComplete()}>Começar</StepButton>}
    >
      <div className="relative m-auto aspect-video w-[min(100%,520px,(100vh-372px)*1.78)] min-w-70 overflow-hidden rounded-panel border border-border-control">
        <Drawing markup={windowDrawing} />
      </div>
    </StepPage>
  )
}
