export { env, TOLVAN_DOCS_URL, TOLVAN_RELEASES_URL } from './env.ts'
