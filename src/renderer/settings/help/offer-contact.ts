import { MAKER_NAME } from '../../core/maker/index.ts'
import { createModal, modalRegistry } from '../../core/modals/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { lazily } from '../../core/views/index.ts'

/**
 * Adds the dialog with which people write to the maker, if there is somebody to write to: the messages are kept in the
 * account service, and nobody else would see those of an account that this program keeps itself. Call this before the
 * first frame, which shows whether there is such a dialog.
 */
export async function offerContact(): Promise<void> {
  if (!MAKER_NAME || (await rpc.account.isKeptHere())) return
  modalRegistry.consultingModal = createModal(lazily(() => import('./contact-dialog.tsx'), 'ConsultingModal'))
}
