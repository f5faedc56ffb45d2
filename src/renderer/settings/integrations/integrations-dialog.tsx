import { DialogContentArea, DialogHeader, DialogTitle } from '../../core/ui/index.ts'
import { IntegrationsCard } from './integrations-card.tsx'

export function IntegrationsModal() {
  return (
    <>
      <DialogHeader>
        <DialogTitle>Integrations</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <IntegrationsCard />
      </DialogContentArea>
    </>
  )
}
