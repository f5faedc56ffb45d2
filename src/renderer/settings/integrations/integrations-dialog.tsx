import { DialogContentArea, DialogHeader, DialogTitle } from '../../core/ui/index.ts'
import { IntegrationsCard } from './integrations-card.tsx'

export function IntegrationsModal() {
  return (
    <>
      <DialogHeader>
        <DialogTitle>Integrations</DialogTitle>
      </DialogHeader>
      {/* The first button disconnects a service, which one press of Enter must not do. */}
      <DialogContentArea data-autofocus tabIndex={-1} className="outline-none">
        <IntegrationsCard />
      </DialogContentArea>
    </>
  )
}
