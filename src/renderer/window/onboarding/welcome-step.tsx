import { MAKER_BYLINE } from '../../core/maker/index.ts'
import { Introduction } from './introduction.tsx'
import { StepButton, StepPage, type StepProps } from './step-page.tsx'

export function WelcomeStep({ onComplete }: StepProps) {
  return (
    <StepPage
      lang="pt-BR"
      top={MAKER_BYLINE && <p className="mb-2 text-small text-foreground-passive">{MAKER_BYLINE}</p>}
      title="Bem-vindo ao Tolvan."
      text="O Tolvan existe para ajudar empreendedores técnicos a orquestrar seus agentes de IA em um ambiente centralizado e automatizado — do desenvolvimento ao deploy, com múltiplos agentes rodando em paralelo."
      footer={<StepButton onClick={() => onComplete()}>Começar</StepButton>}
    >
      <Introduction />
    </StepPage>
  )
}
