import { Check, UserRound } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import type { AccountUser } from '#shared/account.ts'

import { GitHubMark, GoogleMark } from '../../core/images/index.ts'
import { account, useIsKeptHere, useIsSigningIn } from '../../settings/account/index.ts'
import { ShortStepPage, StepButton, type StepProps } from './step-page.tsx'
import { TolvanMark } from './tolvan-mark.tsx'

const PROVIDERS = [
  { id: 'google', label: 'Entrar com Google', Logo: GoogleMark },
  { id: 'github', label: 'Entrar com GitHub', Logo: GitHubMark },
] as const

export const SignInStep = observer(({ onComplete }: StepProps) => {
  const isKeptHere = useIsKeptHere()
  const isBusy = useIsSigningIn()
  const { attempt, session } = account.signIn
  if (isKeptHere === undefined) {
    return (
      <p lang="pt-BR" role="status" className="m-auto text-foreground-passive">
        Carregando...
      </p>
    )
  }
  // Signed in by other means while this step was shown.
  if (session.data?.user && !attempt) return <SignedIn user={session.data.user} onComplete={onComplete} />

  const signIn = async (provider?: 'google' | 'github') => {
    if (await account.login(provider)) onComplete()
  }
  return (
    <ShortStepPage
      lang="pt-BR"
      top={<TolvanMark className="mx-auto mb-5 h-9.5" />}
      title="Crie sua conta no Tolvan"
      text={`${isKeptHere ? '' : 'Escolha como deseja entrar. '}Você poderá conectar o GitHub depois.`}
      footer={
        isKeptHere ? (
          <StepButton disabled={isBusy} onClick={() => void signIn()}>
            {isBusy ? 'Entrando...' : 'Entrar'}
          </StepButton>
        ) : (
          PROVIDERS.map(({ id, label, Logo }) => (
            <StepButton key={id} variant="outline" disabled={isBusy} onClick={() => void signIn(id)}>
              <Logo className="size-4" /> {isBusy ? 'Entrando...' : label}
            </StepButton>
          ))
        )
      }
    >
      {attempt?.phase === 'failed' && (
        <p role="alert" lang="en" className="-mt-2 mb-4 text-center wrap-anywhere text-destructive">
          {attempt.message || 'Sign in failed'}
        </p>
      )}
    </ShortStepPage>
  )
})

function SignedIn({ user: { username, email, avatarUrl }, onComplete }: StepProps & { user: AccountUser }) {
  return (
    <ShortStepPage
      lang="pt-BR"
      top={
        <span className="relative mx-auto mb-4 flex size-14 items-center justify-center rounded-full bg-selected">
          {avatarUrl ? (
            <img src={avatarUrl} alt="" className="size-full rounded-full" />
          ) : (
            <UserRound className="size-6" />
          )}
          <span className="absolute -right-0.5 -bottom-0.5 rounded-full border-2 border-background-1 bg-accent-fill p-1 text-accent-foreground">
            <Check className="size-3" />
          </span>
        </span>
      }
      title={`@${username}`}
      text={email}
      footer={<StepButton onClick={() => onComplete()}>Continuar</StepButton>}
    />
  )
}
