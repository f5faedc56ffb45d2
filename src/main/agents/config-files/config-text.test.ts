import { expect, test } from 'vitest'

import { ConfigText, type ConfigSyntax } from './config-text.ts'

const server = { command: 'npx', args: ['-y', 'tools'], env: { KEY: 'a"b' } }
const withServer = ({ servers, ...rest }: any) => ({ ...rest, servers: { ...servers, 'my.tools': server } })
const withoutServer = ({ servers, ...rest }: any) => {
  const { 'my.tools': _, ...others } = servers
  return { ...rest, ...(Object.keys(others).length > 0 && { servers: others }) }
}

test.each<[ConfigSyntax, string]>([
  ['jsonc', '{\n  // mine\n  "big": 12345678901234567890,\n  "f": 1.0,\n}\n'],
  ['jsonc', '{\r\n\t"a": 1, /* one */ "b": [ 1,2 ] // last\r\n\t// end\r\n}'],
  ['jsonc', '{ "servers": { "a": { "x": 1 } // "a"\n }, "//": "\\\\\\"{" }'],
  ['json', '{"a":1,"servers":{"x":{}},"b":{"c":[{}]}}'],
  ['json', '{\n    "servers": {\n        "x": { "y" : 1.50 }\n    },\n\n    "z": []\n}'],
  ['toml', ''],
  ['toml', '# only a comment'],
  ['toml', '#:schema x\r\n# My model\r\nmodel = "o" # best\r\n\r\n[tui] # ui\r\ntheme = 1.0\r\n\r\n\r\n# end\r\n'],
  [
    'toml',
    'a = """\n[servers.x]\n""""\n[servers.x]\n  y = [ # why\n    1,\n  ]\n  env = { "A" = "=#" }\n[[list]]\nb = 1',
  ],
])('%s: what is added and removed again leaves no trace in %j', (syntax, before) => {
  const config = new ConfigText(before, syntax)
  const added = new ConfigText(config.withValue(withServer(config.value)), syntax)
  expect(added.value.servers).toHaveProperty(['my.tools'], server)
  expect(added.withValue(withoutServer(added.value))).toBe(before)
})

const spread = `{
    "big": 12345678901234567890,
    "hooks": { "Stop": [ { "a": 1 }, {"b" : 2} ] },

    "list": [
        "x"
    ], "empty": {}
}
`
const toml = `# Tools
[servers.a] # first
command = "x" # why
env = { B = "1", C = "2" }

# Other
[servers.b]
command = "y"
# args = []
timeout = 20
`

test.each<[string, ConfigSyntax, string, (value: any) => any, (text: string) => string]>([
  ['nothing changes', 'json', spread, v => structuredClone(v), t => t],
  [
    'a new key goes last, indented like the one before it',
    'json',
    '{\r\n\t"a": 1\r\n}',
    v => ({ ...v, b: { c: [true] } }),
    () => '{\r\n\t"a": 1,\r\n\t"b": {\r\n\t\t"c": [\r\n\t\t\ttrue\r\n\t\t]\r\n\t}\r\n}',
  ],
  [
    'an item leaves a list and another joins it',
    'json',
    spread,
    v => ({ ...v, hooks: { Stop: [{ b: 2 }, { c: 3 }] } }),
    t => t.replace('[ { "a": 1 }, {"b" : 2} ]', '[ {"b" : 2}, {"c":3} ]'),
  ],
  [
    'a value is replaced, and an empty object filled',
    'json',
    spread,
    v => ({ ...v, list: 5, empty: { d: 1 } }),
    t => t.replace(/\[\s+"x"\s+\]/, '5').replace('"empty": {}', '"empty": {\n        "d": 1\n    }'),
  ],
  [
    'one line stays one line',
    'json',
    '{"a":1,"c":{}}',
    v => ({ ...v, c: { d: 2 }, b: [1] }),
    () => '{"a":1,"c":{"d":2},"b":[1]}',
  ],
  [
    'the last one of equal keys counts',
    'json',
    '{"a":1,"a":{"b":1}}',
    () => ({ a: { c: 2 } }),
    () => '{"a":1,"a":{"c":2}}',
  ],
  ['all equal keys leave', 'json', '{"a":1,"b":2,"a":3}', () => ({ b: 2 }), () => '{"b":2}'],
  [
    'what follows a comment does not become a part of it',
    'jsonc',
    '{ // one\n  "a": 1, "b": 2 // two\n}',
    () => ({ b: 2, d: 4 }),
    () => '{ // one\n   "b": 2, // two\n  "d": 4\n}',
  ],
  ['a text without a value gets one', 'json', ' \n', () => ({ a: 1 }), () => '{\n  "a": 1\n}\n'],
  [
    'values change in their place',
    'toml',
    toml,
    ({ servers: { a, b } }) => ({ servers: { a: { ...a, command: 'z', env: { C: '2' } }, b: { ...b, args: ['-y'] } } }),
    t => t.replace('"x"', '"z"').replace('B = "1", ', '').replace('20', '20\nargs = [ "-y" ]'),
  ],
  [
    'a table leaves with the comments in it',
    'toml',
    toml,
    ({ servers: { a } }) => ({ servers: { a } }),
    t => t.slice(0, t.indexOf('\n[servers.b]')) + '\n',
  ],
  [
    'a key without a table leaves',
    'toml',
    `notify = [\n  "x"\n]\n\n${toml}`,
    v => ({ ...v, notify: undefined }),
    () => toml,
  ],
  [
    'a value takes the place of a table',
    'toml',
    'a = 1\n\n[b]\nc = 1\n[d]\n',
    v => ({ ...v, b: 'x' }),
    () => 'a = 1\nb = "x"\n[d]\n',
  ],
  ['a key without a table comes first', 'toml', toml, v => ({ ...v, a: [{ b: 1n }] }), t => `a = [ { b = 1 } ]\n${t}`],
])('%s', (_, syntax, text, change, expected) => {
  const config = new ConfigText(text, syntax)
  expect(config.withValue(change(config.value))).toBe(expected(text))
})

test('a change that would harm something else is refused', () => {
  const config = new ConfigText('servers.a.command = "x"\n', 'toml')
  expect(() => config.withValue({ servers: { a: server } })).toThrow()
})
