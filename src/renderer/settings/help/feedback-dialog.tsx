import { useQuery } from '@tanstack/react-query'
import { Image, Paperclip } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useRef } from 'react'

import { log } from '../../core/log/index.ts'
import { useCloseGuard, useDraft, useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toast } from '../../core/toast/index.ts'
import {
  Button,
  cn,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Input,
  Spinner,
  Textarea,
} from '../../core/ui/index.ts'
import { githubConnection } from '../github-connection/index.ts'
import { AttachmentThumbnail } from './attachment-thumbnail.tsx'
import { buildFeedbackContent, sendFeedback } from './feedback.ts'
import { useAttachments } from './use-attachments.ts'

export const FeedbackModal = observer(({ onSuccess }: ModalProps<'feedbackModal'>) => {
  const { draft, change, discardDuring } = useDraft('feedback', { feedback: '', contactEmail: '' })
  const { feedback, contactEmail } = draft
  const { data: appVersion = '' } = useQuery({ queryKey: ['appVersion'], queryFn: () => rpc.app.getAppVersion() })
  const { isSubmitting, error, submit, clearError } = useSubmission()
  const { attachments, isDraggingOver, dropTarget, ...images } = useAttachments()
  const closeFailure = useRef(() => {})
  useCloseGuard(isSubmitting)

  const send = () =>
    submit(async () => {
      closeFailure.current()
      const content = buildFeedbackContent({ feedback, contactEmail, githubUser: githubConnection.user, appVersion })
      try {
        const pictures = attachments.map(({ file }) => file)
        await discardDuring(sendFeedback(content, pictures))
      } catch (failure) {
        log.error('Failed to submit feedback:', failure)
        closeFailure.current = toast({
          title: 'Failed to send feedback',
          description: 'Please try again.',
          variant: 'destructive',
        })
        throw new Error('Unable to send feedback. Please try again.', { cause: failure })
      }
      onSuccess()
      toast({ title: 'Feedback sent', description: 'Thanks for your feedback!' })
    })

  return (
    <div className="contents" {...dropTarget}>
      <DialogHeader>
        <DialogTitle>Feedback</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <Textarea
          data-autofocus
          aria-label="Feedback details"
          rows={5}
          className="field-sizing-fixed shrink-0"
          placeholder="What do you like? How can we improve?"
          value={feedback}
          onChange={({ currentTarget }) => {
            change({ feedback: currentTarget.value })
            clearError()
          }}
          onPaste={images.handlePaste}
        />
        <Input
          aria-label="Contact email"
          className="shrink-0"
          placeholder="you@example.com (optional)"
          value={contactEmail}
          onValueChange={text => {
            change({ contactEmail: text })
            clearError()
          }}
        />
        {attachments.length > 0 && (
          <ul
            aria-label="Attached images"
            className={cn(
              'flex flex-wrap gap-2 rounded-control border border-dashed border-border-control p-2',
              isSubmitting && 'opacity-50',
            )}
          >
            {attachments.map(({ id, file }, index) => (
              <AttachmentThumbnail
                key={id}
                file={file}
                disabled={isSubmitting}
                onRemove={() => images.removeAttachment(index)}
              />
            ))}
          </ul>
        )}
        {error && (
          <p role="alert" className="text-small text-destructive">
            {error}
          </p>
        )}
      </DialogContentArea>
      <DialogFooter className="sm:justify-between">
        <input
          ref={images.fileInput}
          type="file"
          accept="image/*"
          multiple
          hidden
          onChange={images.handleFileInputChange}
        />
        <Button variant="outline" disabled={isSubmitting} onClick={images.openFilePicker}>
          <Paperclip /> Attach image
        </Button>
        <ConfirmButton disabled={!feedback.trim() || isSubmitting} onClick={() => void send()}>
          {isSubmitting && <Spinner size="sm" />} {isSubmitting ? 'Sending...' : 'Send Feedback'}
        </ConfirmButton>
      </DialogFooter>
      {isDraggingOver && (
        <div className="pointer-events-none absolute inset-2 z-10 flex flex-col items-center justify-center gap-2 rounded-panel border-2 border-dashed border-accent bg-accent-soft font-medium text-accent">
          <Image className="size-6" />
          Drop image here
        </div>
      )}
    </div>
  )
})
