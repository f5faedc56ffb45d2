import { observer } from 'mobx-react-lite'

import { PRODUCT_NAME } from '#shared/product.ts'

import { Button, EmptyState, FailedState } from '../../core/ui/index.ts'
import { account } from '../../settings/account/index.ts'

interface LoadFailureProps {
  label: string
  error: Error | null
  onRetry: () => void
}

/** Shown instead of a list of the account that could not be loaded. */
export const LoadFailure = observer(({ label, error, onRetry }: LoadFailureProps) => {
  if (account.signIn.session.data?.isSignedIn !== false) {
    return (
      <FailedState label={label} description={error?.message || 'An unexpected error occurred.'} onRetry={onRetry} />
    )
  }
  return (
    <EmptyState
      role="alert"
      label={label}
      description={`Sign in again to reconnect your ${PRODUCT_NAME} account.`}
      action={
        <Button variant="outline" size="sm" onClick={() => void account.loginAndTell()}>
          Sign In
        </Button>
      }
    />
  )
})
