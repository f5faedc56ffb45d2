import { observer } from 'mobx-react-lite'
import { Suspense, use, useDeferredValue, useState, type ComponentType } from 'react'

import { handOn, typeText } from '../focus/index.ts'
import { modalRegistry, ModalStore, modalStore, type ModalPosition, type ModalSize } from '../modals/index.ts'
import { navigation } from '../navigation/index.ts'
import { cn, Dialog, DialogContent } from '../ui/index.ts'
import { preload } from '../views/index.ts'
import { ModalStoreContext } from './show-modal.ts'

const SIZE_CLASSES: Record<ModalSize, string> = {
  xs: 'sm:max-w-80',
  sm: 'sm:max-w-96',
  md: 'sm:max-w-128',
  lg: 'sm:max-w-168',
  xl: 'sm:max-w-224',
}

const POSITION_CLASSES: Record<ModalPosition, string> = {
  center: '',
  top: 'top-[15%] mt-0',
  // Where a dialog of 40 rem would be if it were centred.
  steady: '[--top:max(1rem,50%-20rem)] top-(--top) mt-0 max-h-[calc(100%-var(--top)-1rem)]',
}

/** Presses what was pressed while the dialog loaded. A question without a field gets no text, since nobody has read it. */
async function pressEarlyKeys(place: ModalStore): Promise<void> {
  const early = place.takeKeys()
  await Promise.resolve()
  await handOn(early, typeText)
}

interface Shown {
  /** The key of each dialog, so that it starts with a new state even after one of the same kind. */
  count: number
  entry: { component: ComponentType<object>; size: ModalSize; position: ModalPosition }
  args: object
}

/** Suspends until the content has loaded, so that the focus can be set inside it when the dialog opens. */
const Frame = observer(
  ({ entry: { component: Content, size, position }, args, place }: Shown & { place: ModalStore }) => {
    const code = preload(Content)
    if (code) use(code)
    return (
      <DialogContent
        onBegin={() => void pressEarlyKeys(place)}
        className={cn('data-nested-dialog-open:opacity-0', SIZE_CLASSES[size], POSITION_CLASSES[position])}
      >
        <ModalStoreContext value={place}>
          {/* What loads here must not take the keyboard from a dialog above. Until that one takes it, it stays here. */}
          <div className="contents" inert={place.above.isOpen && !place.above.early}>
            <Content {...args} />
          </div>
        </ModalStoreContext>
        <ModalRenderer place={place.above} />
      </DialogContent>
    )
  },
)

/** Renders the window's dialogs. Only one is visible at a time. */
export const ModalRenderer = observer(({ place = modalStore }: { place?: ModalStore }) => {
  const { activeModalId: id, activeModalArgs: args } = place
  const entry = (id ? modalRegistry[id] : undefined) as Shown['entry'] | undefined
  // Keeps the last dialog, which is still visible while it fades out.
  const [last, setLast] = useState<Shown>()
  if (entry && args && args !== last?.args) setLast({ count: (last?.count ?? 0) + 1, entry, args })
  // The previous dialog stays until the code of the next one has loaded. Otherwise the next one appears at once, so that
  // keys in between don't reach what had the focus before, such as an agent.
  const previous = useDeferredValue(last)
  const shown = last && preload(last.entry.component) ? previous : last
  // The next view brings its own dialogs, and what is typed in this one would be lost.
  const isShown = args === shown?.args && !navigation.isNavigating
  return (
    <Dialog
      open={args !== null && isShown}
      isReplaced={args !== null && !isShown}
      onOpenChange={(isOpen, details) => {
        if (isOpen) return
        const isPassive = details.reason === 'escape-key' || details.reason === 'outside-press'
        if (isPassive && place.closeGuardActive) details.cancel()
        else place.closeModal()
      }}
    >
      {/* With the key, the focus moves into the next dialog also when it replaces one that is open. */}
      <Suspense>{shown && <Frame key={shown.count} {...shown} place={place} />}</Suspense>
    </Dialog>
  )
})
