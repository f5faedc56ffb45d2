import { observer } from 'mobx-react-lite'

import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { FileEditor } from './file-editor.tsx'

/** The main area for a tab with a text file. */
export const CodeEditorPanel = observer(() => {
  const path = useProvisionedTask().taskView.tabManager.activeFilePath
  return path !== null && <FileEditor path={path} />
})
