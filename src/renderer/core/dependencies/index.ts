import { DependenciesStore } from './dependencies-store.ts'

export const dependencies = new DependenciesStore()
