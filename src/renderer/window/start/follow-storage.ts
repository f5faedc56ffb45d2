import { storageFailureChannel } from '#shared/events.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

import { events } from '../../core/rpc/index.ts'
import { toast } from '../../core/toast/index.ts'

/** Tells the person while typed text can't be stored. */
export function followStorage(): void {
  let close: (() => void) | undefined
  events.on(storageFailureChannel, ({ reason }) => {
    if (reason === null) {
      close?.()
      close = undefined
    } else {
      close ??= toast({
        title: "What you type can't be stored at the moment",
        description: `${PRODUCT_NAME} keeps it in memory and tries again every second (${reason}). Until this message is gone, quitting may lose it.`,
        variant: 'destructive',
        isLasting: true,
      })
    }
  })
}
