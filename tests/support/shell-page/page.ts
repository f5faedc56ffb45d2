import '../../../src/renderer/styles.css'
import { createGuestView, createMenuButton, startShellPage } from '../../../src/shell/page/index.ts'

startShellPage()
document.body.prepend(createMenuButton())
Object.assign(window, { createGuestView })
