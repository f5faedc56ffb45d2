import { workspaceParts } from '../../parts/layout/index.ts'
import { LeftSidebar } from './left-sidebar.tsx'

workspaceParts.LeftSidebar = LeftSidebar
