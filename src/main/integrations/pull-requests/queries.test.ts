import { validate } from '@octokit/graphql-schema'
import { expect, test } from 'vitest'

import * as queries from './queries.ts'

// The test server knows queries only by their names, so it accepts fields that GitHub does not have.
const texts = Object.entries(queries).filter(([, value]) => typeof value === 'string')

test.each(texts)('%s fits the schema that GitHub has published', (_, query) => {
  expect(validate(query as string)).toEqual([])
})
