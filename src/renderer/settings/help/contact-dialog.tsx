import { YouTubeMark } from '../../core/images/index.ts'
import { MAKER_BYLINE, MAKER_CHANNEL_URL, MAKER_FIRST_NAME } from '../../core/maker/index.ts'
import { useCloseGuard, useDraft, useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import {
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldLabel,
  IconButton,
  Spinner,
  Textarea,
} from '../../core/ui/index.ts'
import { MakerPortrait } from './maker-portrait.tsx'

async function sendLead(message: string): Promise<void> {
  // The reason is in the log. It would be of no use here.
  const isSaved = await rpc.account.saveLead({ message }).then(
    ({ success }) => success,
    () => false,
  )
  if (!isSaved) throw new Error('Não foi possível enviar a mensagem. Tente novamente.')
}

/** For people who want the maker's help with a project of their own. */
export function ConsultingModal({ onSuccess }: ModalProps<'consultingModal'>) {
  const { draft, change, discardDuring } = useDraft('consulting', { typed: '' })
  const { typed } = draft
  const { isSubmitting, error, submit, clearError } = useSubmission()
  useCloseGuard(isSubmitting)
  const message = typed.trim()

  const send = () =>
    submit(async () => {
      await discardDuring(sendLead(message))
      onSuccess()
    })

  return (
    <div lang="pt-BR" className="contents">
      <DialogHeader showCloseButton={false} className="gap-3">
        <MakerPortrait className="size-10" />
        <div className="min-w-0 flex-1">
          <DialogTitle className="font-sans text-title tracking-normal text-foreground normal-case">
            Trabalhe com {MAKER_FIRST_NAME}
          </DialogTitle>
          <p className="truncate text-small text-foreground-passive">{MAKER_BYLINE}</p>
        </div>
        {MAKER_CHANNEL_URL && (
          <IconButton label="Canal do YouTube" onClick={() => void rpc.app.openExternal(MAKER_CHANNEL_URL)}>
            <YouTubeMark className="size-4" />
          </IconButton>
        )}
      </DialogHeader>
      <DialogContentArea>
        <p>
          Sou especialista em criar sistemas de IA — seja para produtos SaaS ou sistemas operacionais que automatizam
          rotinas de empresas. Já ajudei grandes empresas a criar soluções sob medida nessa área.
        </p>
        <p className="text-foreground-muted">
          Se você quiser ajuda para implementar isso no seu projeto, tenho minha consultoria. Sem enrolação: você me
          conta o que quer construir, eu avalio se faz sentido e te respondo pessoalmente.
        </p>
        <Field className="mt-3">
          <FieldLabel>O que você quer construir ou resolver?</FieldLabel>
          <Textarea
            data-autofocus
            rows={4}
            className="field-sizing-fixed"
            placeholder="Me conta brevemente o seu projeto ou o problema que quer resolver..."
            value={typed}
            onChange={({ currentTarget }) => {
              change({ typed: currentTarget.value })
              clearError()
            }}
          />
        </Field>
        {error && (
          <p role="alert" className="text-small text-destructive">
            {error}
          </p>
        )}
      </DialogContentArea>
      <DialogFooter>
        <ConfirmButton disabled={!message || isSubmitting} onClick={() => void send()}>
          {isSubmitting && <Spinner size="sm" />} {isSubmitting ? 'Enviando...' : 'Quero conversar'}
        </ConfirmButton>
      </DialogFooter>
    </div>
  )
}
