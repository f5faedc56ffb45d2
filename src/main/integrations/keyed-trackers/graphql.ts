import { requestJson, TrackerRequestError } from '../trackers/index.ts'

interface Answer<Data> {
  data?: Data | null
  errors?: { message: string }[]
}

/** Asks a tracker's GraphQL service, which may refuse in an answer that is otherwise in order. */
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
