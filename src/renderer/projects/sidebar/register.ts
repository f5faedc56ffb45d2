import { workspaceParts } from '../../core/layout/index.ts'
import { LeftSidebar } from './left-sidebar.tsx'

workspaceParts.LeftSidebar = LeftSidebar
