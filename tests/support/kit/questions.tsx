import { useState } from 'react'

import '../../../src/renderer/projects/confirmations/register.ts'
import { showModal } from '../../../src/renderer/core/modal-host/index.ts'
import { Button } from '../../../src/renderer/core/ui/index.ts'
import { Row, Section } from './section.tsx'

/** The questions that many screens ask. */
export function Questions() {
  const [answer, setAnswer] = useState('')
  const askSure = () =>
    showModal('confirmActionModal', {
      title: 'Delete file',
      description: '“docs/guide/intro.md” will be deleted. This action cannot be undone.',
      confirmLabel: 'Delete',
      onSuccess: () => setAnswer('Deleted'),
      onClose: () => setAnswer('Kept'),
    })
  const askWhich = () =>
    showModal('conflictDialog', {
      filePath: 'docs/guide/intro.md',
      onSuccess: isAccepted => setAnswer(isAccepted ? 'Took theirs' : 'Kept mine'),
    })
  return (
    <Section title="Questions">
      <Row>
        <Button variant="outline" size="sm" onClick={askSure}>
          Delete file
        </Button>
        <Button variant="outline" size="sm" onClick={askWhich}>
          Save file
        </Button>
        <span role="status" className="text-small text-foreground-muted">
          {answer}
        </span>
      </Row>
    </Section>
  )
}
