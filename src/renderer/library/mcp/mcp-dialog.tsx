import { Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'

import type { McpAgentId } from '#shared/mcp.ts'

import { useDraft } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldDescription,
  FieldGroup,
  FieldLabel,
  FieldTitle,
  Input,
  Textarea,
  ToggleGroup,
  ToggleGroupItem,
  type InputProps,
} from '../../core/ui/index.ts'
import { agentConfig } from '../../settings/agent-catalog/index.ts'
import { SyncTargets } from '../sync-targets/index.ts'
import { KeyValueSection } from './key-value-section.tsx'
import { getInitialState, isComplete, toServer, type ServerForm } from './server-form.ts'
import { useMcpProviders } from './use-mcps.ts'

/** Adds an MCP server, or changes one. */
export function McpModal({ mode, takenNames, onSave, onRemove, onSuccess, onClose }: ModalProps<'mcpServerModal'>) {
  const {
    draft: form,
    change,
    discard,
  } = useDraft(mode.type === 'add-custom' ? 'mcp-server' : undefined, getInitialState(mode))
  const [isSaving, setSaving] = useState(false)
  const isRunning = useRef(false)
  const providers = useMcpProviders()

  const { name, transport } = form
  const isEdit = mode.type === 'edit'
  const isFromCatalog = mode.type === 'add-catalog'
  const credentials = isFromCatalog ? mode.entry.credentialKeys : []
  const credentialKeys = new Map(credentials.map(({ key, required }) => [key, required]))
  const cannotUse = (id: string) => transport === 'http' && providers.some(each => each.id === id && !each.supportsHttp)
  const agents = providers.filter(({ installed }) => installed)

  const chooseTransport = (next: ServerForm['transport']) => {
    const withoutHttp = new Set(providers.flatMap(({ id, supportsHttp }) => (supportsHttp ? [] : id)))
    const agentIds = next === 'http' ? form.agentIds.filter(id => !withoutHttp.has(id)) : form.agentIds
    change({ transport: next, agentIds })
  }
  const save = async () => {
    if (isRunning.current) return
    isRunning.current = true
    setSaving(true)
    const server = toServer(form)
    try {
      await onSave(server)
      discard()
      onSuccess(server)
    } catch {
      // `onSave` has shown why. The dialog stays open with everything that was typed.
    } finally {
      isRunning.current = false
      setSaving(false)
    }
  }

  const nameHint = () => {
    if (/[^\w.-]/.test(name)) return 'The name can only have letters, digits and the characters . _ -'
    return takenNames.includes(name) ? 'Replaces your server of this name.' : undefined
  }
  const agentHint = () => {
    if (agents.length === 0) return 'No agents that use MCP servers were found on this machine.'
    return agents.some(({ id }) => cannotUse(id))
      ? 'Some agents don’t support HTTP servers and are disabled.'
      : undefined
  }
  const title = { edit: 'Edit MCP Server', 'add-catalog': `Add ${name}`, 'add-custom': 'Add Custom MCP Server' }
  const label = isEdit ? ['Save', 'Saving...'] : ['Add', 'Adding...']
  return (
    <>
      <DialogHeader>
        <DialogTitle>{title[mode.type]}</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <FieldGroup>
          {isFromCatalog && mode.entry.description && <DialogDescription>{mode.entry.description}</DialogDescription>}
          <div className="flex items-start gap-3">
            <TextField
              label="Server Name"
              placeholder="my-server"
              readOnly={mode.type !== 'add-custom'}
              data-autofocus={mode.type === 'add-custom' || undefined}
              value={name}
              hint={mode.type === 'add-custom' ? nameHint() : undefined}
              onChange={event => change({ name: event.target.value })}
            />
            {!isFromCatalog && (
              <Field className="w-auto shrink-0">
                <FieldTitle>Transport</FieldTitle>
                <ToggleGroup
                  aria-label="Transport"
                  variant="outline"
                  value={[transport]}
                  onValueChange={([next]) => next && chooseTransport(next as ServerForm['transport'])}
                >
                  <ToggleGroupItem value="stdio">stdio</ToggleGroupItem>
                  <ToggleGroupItem value="http">http</ToggleGroupItem>
                </ToggleGroup>
              </Field>
            )}
          </div>
          {transport === 'http' ? (
            <TextField
              label="URL"
              placeholder="https://mcp.example.com/mcp"
              readOnly={isFromCatalog}
              value={form.url}
              onChange={event => change({ url: event.target.value })}
            />
          ) : (
            <>
              <TextField
                label="Command"
                placeholder="npx"
                readOnly={isFromCatalog}
                value={form.command}
                onChange={event => change({ command: event.target.value })}
              />
              <Field>
                <FieldLabel>Arguments (one per line)</FieldLabel>
                <Textarea
                  rows={3}
                  placeholder={'-y\nmy-mcp-server'}
                  className="max-h-40 min-h-18 font-mono text-small"
                  readOnly={isFromCatalog}
                  value={form.args}
                  onChange={event => change({ args: event.target.value })}
                />
              </Field>
            </>
          )}
          <KeyValueSection
            label="Environment Variables"
            addLabel="+ Add env var"
            rows={form.env}
            credentialKeys={credentialKeys}
            onChange={env => change({ env })}
          />
          {transport === 'http' && (
            <KeyValueSection
              label="Headers"
              addLabel="+ Add header"
              rows={form.headers}
              credentialKeys={credentialKeys}
              onChange={headers => change({ headers })}
            />
          )}
          <SyncTargets
            agents={agents.map(agent => ({
              ...agent,
              config: agentConfig[agent.id],
              obstacle: cannotUse(agent.id) ? `${agent.name} does not support HTTP servers` : undefined,
            }))}
            agentHint={agentHint()}
            agentIds={form.agentIds}
            projectIds={form.projectIds}
            onChange={({ agentIds = form.agentIds, projectIds = form.projectIds }) =>
              change({ agentIds: agentIds as McpAgentId[], projectIds })
            }
          />
        </FieldGroup>
      </DialogContentArea>
      <DialogFooter>
        {isEdit && (
          <Button
            variant="ghost"
            className="text-destructive hover:text-destructive sm:mr-auto"
            onClick={() => {
              onClose()
              onRemove(name)
            }}
          >
            <Trash2 /> Remove
          </Button>
        )}
        <ConfirmButton disabled={isSaving || !isComplete(form)} onClick={() => void save()}>
          {label[Number(isSaving)]}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}

function TextField({ label, hint, ...input }: InputProps & { label: string; hint?: string }) {
  return (
    <Field>
      <FieldLabel>{label}</FieldLabel>
      <Input className="font-mono text-small read-only:text-foreground-muted" spellCheck={false} {...input} />
      {hint && <FieldDescription>{hint}</FieldDescription>}
    </Field>
  )
}
