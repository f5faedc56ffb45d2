import { expect, test } from 'vitest'

import { updateJson } from './json-text.ts'

const spread = `{
    "big": 12345678901234567890,
    "hooks": { "Stop": [ { "a": 1 }, {"b" : 2} ] },

    "list": [
        "x"
    ], "empty": {}
}
`

test.each([
  ['nothing changes', spread, (v: any) => v, (t: string) => t],
  [
    'a new key goes last, indented like the one before it',
    '{\r\n\t"a": 1\r\n}',
    (v: any) => ({ ...v, b: { c: [true] } }),
    () => '{\r\n\t"a": 1,\r\n\t"b": {\r\n\t\t"c": [\r\n\t\t\ttrue\r\n\t\t]\r\n\t}\r\n}',
  ],
  [
    'an item leaves a list and another joins it',
    spread,
    (v: any) => ({ ...v, hooks: { Stop: [{ b: 2 }, { c: 3 }] } }),
    (t: string) => t.replace('[ { "a": 1 }, {"b" : 2} ]', '[ {"b" : 2}, {"c":3} ]'),
  ],
  [
    'a value is replaced, and an empty object filled',
    spread,
    (v: any) => ({ ...v, list: 5, empty: { d: 1 } }),
    (t: string) => t.replace(/\[\s+"x"\s+\]/, '5').replace('"empty": {}', '"empty": {\n        "d": 1\n    }'),
  ],
  ['one line stays one line', '{"a":1}', (v: any) => ({ ...v, b: [1] }), () => '{"a":1,"b": [1]}'],
  [
    'a key is given twice',
    '{"a":1,"a":{"b":1}}',
    () => ({ a: { b: 1, c: 2 } }),
    () => '{"a":{\n  "b": 1,\n  "c": 2\n},"a":{"b":1,"c": 2}}',
  ],
  ['the last item leaves', '{"a":[1,2]}', () => ({ a: [1] }), () => '{"a":[1]}'],
  ['a text without a value gets one', ' \n', () => ({ a: 1 }), () => '{\n  "a": 1\n}\n'],
])('%s', (_, text, change, expected) => {
  const value = change(text.trim() ? JSON.parse(text) : {})
  expect(updateJson(text, value)).toBe(expected(text))
})
