import { StoredEntries } from '../stored-values/index.ts'

/**
 * The ids of the repositories that skills were installed from, by the skills' ids. People have skills of their own in the
 * same folder, which can have the name of an offered one.
 */
export const skillOrigins = new StoredEntries('skill_origins')
