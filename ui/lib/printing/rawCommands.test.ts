/*
 * Checks both syntaxes of the command parser, and that the ready commands, appended one after
 * another, parse back to the same bytes.
 */
import { expect, test } from 'vitest'
import { appendCommand, commandLibrary, parseCommands, type Syntax } from './rawCommands'

test.each<[Syntax, string, number[]]>([
  ['hex', ' 1b 4\n0x1B\u30001Bz ', [0x1b, 4, 0x1b, 0x1b]],
  ['hex', '', []],
  ['hex', '1B 1B40', []],
  ['hex', '1B -1', []],
  ['hex', '1B GG', []],
  ['hex', '\\x1B\\x40', []],
  ['escape', '\\x1B\\x40abc\\x4\\X41', [0x1b, 0x40]],
  ['escape', '1B 40', []],
])('%s %j', (syntax, text, bytes) => {
  expect(parseCommands(text, syntax)).toEqual(bytes)
})

test.each(['hex', 'escape'] as const)('every ready command can be added in %s', (syntax) => {
  const commands = Object.values(commandLibrary).flatMap((group) => group.map(([, , hex]) => hex))
  const text = commands.reduce((all, hex) => appendCommand(all, hex, syntax), '')
  expect(Buffer.from(parseCommands(text, syntax))).toEqual(
    Buffer.from(commands.join('').replaceAll(' ', ''), 'hex'),
  )
})
