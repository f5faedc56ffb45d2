import { taskParts } from '../task-parts/index.ts'
import { TaskTitlebar } from './task-titlebar.tsx'

taskParts.Titlebar = TaskTitlebar
