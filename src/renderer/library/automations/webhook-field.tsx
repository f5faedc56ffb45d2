/*
 * Lets the user pick one of the loaded webhooks and reports its id. The parent holds the choice
 * and passes it back as `webhookId`, from which the label is looked up on each render. If there is
 * nothing to pick from, a box with a text and one action takes the place of the picker.
 */
import { Webhook } from 'lucide-react'

import { Button, ComboboxPopover, Field, FieldBox, FieldTitle, PickerButton } from '../../core/ui/index.ts'
import { useWebhooks } from './use-automations.ts'

interface WebhookFieldProps {
  webhookId: string | null
  onChange: (webhookId: string) => void
  onGoToWebhooks: () => void
}

/** Picks the webhook that starts an automation. */
export function WebhookField({ webhookId, onChange, onGoToWebhooks }: WebhookFieldProps) {
  const { data: webhooks, error, refetch } = useWebhooks()
  const options = (webhooks ?? []).map(({ id, name }) => ({ value: id, label: name }))
  // Undefined if the id is null or no loaded webhook has it. The button then reads "Select
  // webhook…".
  const chosen = options.find(({ value }) => value === webhookId)
  const offer = (text: string, label: string, onClick: () => void) => (
    <FieldBox>
      <div className="flex min-h-8 items-center justify-between gap-3 px-3 text-foreground-passive">
        {text}
        <Button variant="link" size="sm" onClick={onClick}>
          {label}
        </Button>
      </div>
    </FieldBox>
  )
  // Called as a function and not rendered as a component: it is created anew on each render, so
  // React would see another component type and remount the popover.
  const picker = () => {
    // An error counts only without data, so webhooks that are already loaded can still be picked
    // when a later request fails.
    if (!webhooks && error) return offer('Failed to load webhooks.', 'Try again', () => void refetch())
    if (options.length === 0) return offer('No webhooks created yet.', 'Create one →', onGoToWebhooks)
    return (
      <ComboboxPopover
        trigger={
          <PickerButton aria-label={`Webhook: ${chosen?.label ?? 'none'}`}>
            <span className="flex items-center gap-2">
              <Webhook className="size-3.5 text-foreground-passive" />
              {chosen ? (
                <span className="truncate">{chosen.label}</span>
              ) : (
                <span className="text-foreground-passive">Select webhook…</span>
              )}
            </span>
          </PickerButton>
        }
        placeholder="Search webhooks…"
        items={options}
        value={chosen ?? null}
        onValueChange={({ value }) => onChange(value)}
      />
    )
  }
  return (
    <Field>
      <FieldTitle>Webhook</FieldTitle>
      {picker()}
    </Field>
  )
}
