import { useQuery } from '@tanstack/react-query'
import { CircleAlert, LogIn, LogOut, UserRound } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import type { ReactNode } from 'react'

import type { AccountUser } from '#shared/account.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { Button, Spinner } from '../../core/ui/index.ts'
import { account } from './account.ts'
import { useIsKeptHere, useIsSigningIn } from './use-sign-in.ts'

/** Shows who is signed in, and lets the person sign in and out. */
export const AccountTab = observer(() => {
  const { data, error } = account.signIn.session
  if (!data && !error) {
    return (
      <p role="status" className="p-6 text-center text-foreground-passive">
        Loading account...
      </p>
    )
  }
  if (data?.user) return <SignedIn user={data.user} />
  return data?.hasAccount ? <SessionExpired /> : <NoAccount />
})

function Card({ picture, children }: { picture?: ReactNode; children: ReactNode }) {
  return (
    <section className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-panel border px-4 py-3">
      {picture || (
        <span className="flex size-8 shrink-0 items-center justify-center rounded-full bg-selected text-foreground-muted">
          <UserRound className="size-4" />
        </span>
      )}
      {children}
    </section>
  )
}

function SignedIn({ user: { username, email, avatarUrl } }: { user: AccountUser }) {
  const askToSignOut = () =>
    showModal('confirmActionModal', {
      title: `Sign out of ${PRODUCT_NAME}?`,
      description: `You will need to sign in again to reconnect your ${PRODUCT_NAME} account.`,
      confirmLabel: 'Sign Out',
      variant: 'default',
      onSuccess: () => void account.logout(),
    })
  return (
    <Card picture={avatarUrl && <img src={avatarUrl} alt={username} className="size-8 shrink-0 rounded-full" />}>
      <div className="min-w-0 flex-[1_1_200px] wrap-anywhere">
        Connected as <b className="font-medium">@{username}</b>
        {email && <p className="text-small text-foreground-passive">{email}</p>}
      </div>
      <Button variant="outline" onClick={askToSignOut}>
        <LogOut /> Sign Out
      </Button>
    </Card>
  )
}

function SessionExpired() {
  return (
    <SignIn
      title="Session expired"
      text={`Sign in again to reconnect your ${PRODUCT_NAME} account.`}
      label="Sign In"
      busyLabel="Signing in..."
    />
  )
}

function NoAccount() {
  const isKeptHere = useIsKeptHere()
  return (
    <SignIn
      title={`${PRODUCT_NAME} Account`}
      text={
        isKeptHere
          ? 'Your account stays on this computer. It needs no password.'
          : `Create a ${PRODUCT_NAME} account to automatically connect GitHub using OAuth2.`
      }
      label="Create Account"
      busyLabel="Creating account..."
    />
  )
}

const SignIn = observer(
  ({ title, text, label, busyLabel }: { title: string; text: string; label: string; busyLabel: string }) => {
    const { attempt } = account.signIn
    const isBusy = useIsSigningIn()
    const { data: isReachable } = useQuery({
      queryKey: ['account:health'],
      queryFn: () => rpc.account.checkHealth(),
      // While the service is out of reach, each look at the window asks again.
      staleTime: ({ state }) => (state.data ? 60_000 : 0),
    })
    return (
      <Card>
        <div className="min-w-0 flex-[1_1_200px] wrap-anywhere">
          {title}
          <p className="text-small text-foreground-passive">{text}</p>
          {attempt?.phase === 'failed' && (
            <p role="alert" className="mt-1 text-small text-destructive">
              {attempt.message || 'Sign in failed'}
            </p>
          )}
        </div>
        {isReachable === false ? (
          <ServerUnavailableMessage />
        ) : (
          <Button variant="outline" disabled={isBusy} onClick={() => void account.loginAndTell()}>
            {isBusy ? <Spinner size="sm" /> : <LogIn />} {isBusy ? busyLabel : label}
          </Button>
        )}
      </Card>
    )
  },
)

function ServerUnavailableMessage() {
  return (
    <p
      role="status"
      className="mt-1 flex basis-full items-center gap-2 border-t pt-3 text-small text-foreground-passive"
    >
      <CircleAlert className="size-3.5 shrink-0" />
      {PRODUCT_NAME} server is currently unavailable. Please try again later.
    </p>
  )
}
