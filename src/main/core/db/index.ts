export { all, closeDatabase, db, first, run, sqlite, transaction, withoutWaiting } from './connection.ts'

export { isDatabaseDamaged, planReplacement } from './database-file.ts'
export { initializeDatabase } from './initialize.ts'
export { withForeignKeysDisabled } from './migrations.ts'
export { NOW, type NewRow, type Row, type Schema } from './schema.ts'
