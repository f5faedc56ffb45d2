import { requestJson, TrackerRequestError } from '../trackers/index.ts'

interface Answer<Data> {
  data?: Data | null
  errors?: { message: string }[]
}

/** Sends a query to a tracker's GraphQL service. Throws also when a successful response contains errors. */
export async function requestGraphql<Data>(
  address: string,
  authorization: string,
  query: string,
  variables: Record<string, unknown> = {},
): Promise<Data> {
  const request = { method: 'POST', headers: { Authorization: authorization }, body: { query, variables } }
  const { data, errors } = await requestJson<Answer<Data>>(address, request)
  const refusal = errors?.[0]?.message
  if (refusal !== undefined || !data) {
    throw new TrackerRequestError(refusal ?? `${new URL(address).host} gave no data`, undefined, refusal)
  }
  return data
}
