/*
 * Lists the webhooks with a search field, and lets the user reveal, copy, regenerate or delete the
 * URL of each. The panel loads the data, filters it by name and remembers which URLs are revealed;
 * a row gets its webhook and that flag, and reports a toggle back. Creating, regenerating and
 * deleting go through modals, and the last two call their mutation from the modal's `work`.
 */
import { Check, Copy, Eye, EyeOff, RotateCcw, Trash2, Webhook as WebhookIcon } from 'lucide-react'
import { useState } from 'react'

import type { Webhook } from '#shared/automations.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { cn, EmptyState, IconButton, Separator, useCopy } from '../../core/ui/index.ts'
import { PageHeader } from '../../parts/page/index.ts'
import { useIsKeptHere } from '../../settings/account/index.ts'
import { CreateButton, ItemList, ItemRow, ItemSkeleton, ListTools, PictureTile } from '../item-list/index.ts'
import { LoadFailure } from './load-failure.tsx'
import { useDeleteWebhook, useIsCreatingWebhook, useRegenerateWebhookToken, useWebhooks } from './use-automations.ts'

/** Enough to recognise the service, but without the secret part at the end. */
const SHOWN_LENGTH = 38

const create = () => showModal('webhookModal', {})

export function WebhooksPanel() {
  // The default makes the list empty while loading and after a failure too, so `isPending` and
  // `isSuccess` are needed to tell these cases from an account without webhooks.
  const { data: webhooks = [], isPending, isSuccess, error, refetch } = useWebhooks()
  // The request is made by the dialog and not here, so its state comes from a hook of its own.
  const isCreating = useIsCreatingWebhook()
  const isKeptHere = useIsKeptHere()
  const [search, setSearch] = useState('')
  // Ids of the rows whose URL is readable. They are kept here and not in the row, because
  // `ItemList` unmounts rows that are scrolled out of view, which would lose the state.
  const [revealed, setRevealed] = useState<string[]>([])
  // Ignores case and outer spaces: " Git " finds "My GitHub hook". An empty search matches every
  // name.
  const shown = webhooks.filter(({ name }) => name.toLowerCase().includes(search.trim().toLowerCase()))

  // The order of the checks matters: loading, failure and "none created" must be ruled out before
  // an empty `shown` can mean that the search has no match.
  const list = () => {
    if (isPending) return <ItemSkeleton hasPicture />
    // Webhooks that are already loaded stay listed even if a later request fails.
    if (webhooks.length === 0 && !isSuccess) {
      return <LoadFailure label="Failed to load webhooks" error={error} onRetry={() => void refetch()} />
    }
    if (webhooks.length === 0) {
      return (
        <EmptyState
          lang="pt-BR"
          label="Nenhum webhook criado"
          description="Crie um webhook para receber eventos de serviços externos como GitHub, Google Calendar ou Zapier."
        />
      )
    }
    if (shown.length === 0) return <EmptyState label={`No webhooks match “${search}”`} />
    // The indent of 52 is where the names begin: 8 px padding, 32 px for the `xs` tile and 12 px
    // gap. Rows can grow because a revealed URL wraps onto further lines.
    return (
      <ItemList label="Webhooks" items={shown} keyOf={({ id }) => id} indent={52} canGrow>
        {(webhook, tabIndex) => (
          <WebhookRow
            webhook={webhook}
            tabIndex={tabIndex}
            isRevealed={revealed.includes(webhook.id)}
            onReveal={isOn => setRevealed(isOn ? [...revealed, webhook.id] : revealed.filter(id => id !== webhook.id))}
          />
        )}
      </ItemList>
    )
  }
  return (
    <>
      <PageHeader
        title="Webhooks"
        description="Endpoints públicos para acionar automações via HTTP POST."
        lang="pt-BR"
      />
      {isKeptHere && (
        <p className="pb-3 text-small text-foreground-passive @min-[720px]:-mt-4 @min-[720px]:pb-5">
          Only this computer reaches these addresses: your account is kept here.
        </p>
      )}
      <ListTools search={search} onSearch={setSearch} placeholder="Search webhooks…">
        <CreateButton label="Create" disabled={isCreating} onClick={create} />
      </ListTools>
      {list()}
    </>
  )
}

interface WebhookRowProps {
  webhook: Webhook
  tabIndex: number
  isRevealed: boolean
  /**
   * Receives the state wanted next, not the current one.
   */
  onReveal: (isRevealed: boolean) => void
}

/**
 * A component of its own because it uses hooks, which must not be called in the render callback of
 * `ItemList`, where the number of rows varies.
 */
function WebhookRow({ webhook: { id, name, webhookUrl }, tabIndex, isRevealed, onReveal }: WebhookRowProps) {
  const { isCopied, copy } = useCopy()
  const { mutateAsync: remove, isPending: isDeleting } = useDeleteWebhook()
  const { mutateAsync: regenerate, isPending: isRegenerating } = useRegenerateWebhookToken()

  // The mutation is wrapped in a function, so opening the dialog does not send anything yet.
  const askToRegenerate = () =>
    showModal('confirmActionModal', {
      lang: 'pt-BR',
      title: 'Regenerar token?',
      description:
        'A URL antiga vai parar de funcionar imediatamente. Você precisará atualizar o endpoint em todos os serviços que usam este webhook.',
      cancelLabel: 'Cancelar',
      confirmLabel: 'Regenerar',
      variant: 'default',
      work: () => regenerate(id),
    })
  const askToDelete = () =>
    showModal('confirmActionModal', {
      lang: 'pt-BR',
      title: 'Deletar webhook?',
      description: 'Automações que usam este webhook deixarão de ser acionadas. Esta ação não pode ser desfeita.',
      cancelLabel: 'Cancelar',
      confirmLabel: 'Deletar',
      work: () => remove(id),
    })
  // Shared by the four buttons. They take the row's `tabIndex`, so Tab reaches only those of the
  // list's current row. `as const` keeps `size` a literal type instead of a plain string.
  const button = { size: 'icon-xs', tabIndex, lang: 'pt-BR' } as const
  // While hidden, a URL of 60 characters shows its first 38 and then 20 dots; the number of dots
  // is fixed and does not tell the real length. The copy button takes the full URL in both states.
  // The description is an element and not a string, so `ItemRow` does not repeat it as a tooltip.
  return (
    <ItemRow
      picture={
        <PictureTile size="xs">
          <WebhookIcon className="size-4" />
        </PictureTile>
      }
      name={name}
      description={
        <span className={cn('block font-mono', isRevealed && 'wrap-anywhere whitespace-normal select-text')}>
          {isRevealed ? webhookUrl : webhookUrl.slice(0, SHOWN_LENGTH) + '•'.repeat(20)}
        </span>
      }
      tabIndex={tabIndex}
      end={
        <div className="flex items-center pl-3">
          <IconButton
            {...button}
            label={isRevealed ? 'Ocultar URL' : 'Revelar URL'}
            onClick={() => onReveal(!isRevealed)}
          >
            {isRevealed ? <EyeOff className="size-3.5" /> : <Eye className="size-3.5" />}
          </IconButton>
          <IconButton
            {...button}
            label="Copiar URL"
            onClick={() =>
              void copy(webhookUrl).catch((error: unknown) => toastFailure('Failed to copy the URL', error))
            }
          >
            {isCopied ? <Check className="size-3.5 text-status-completed" /> : <Copy className="size-3.5" />}
          </IconButton>
          <Separator orientation="vertical" className="mx-1 h-4 data-[orientation=vertical]:self-center" />
          <IconButton {...button} label="Regenerar token" disabled={isRegenerating} onClick={askToRegenerate}>
            <RotateCcw className="size-3.5" />
          </IconButton>
          <IconButton {...button} label="Deletar webhook" disabled={isDeleting} onClick={askToDelete}>
            <Trash2 className="size-3.5" />
          </IconButton>
        </div>
      }
    />
  )
}
