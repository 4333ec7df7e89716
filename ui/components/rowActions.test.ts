/*
 * Checks how `arrangeActions` splits actions between row and menu when two buttons fit, using a
 * shorthand of letters.
 */
import { expect, test } from 'vitest'
import { arrangeActions } from './rowActions'

/** Capitals are primary actions, those in brackets are hidden. */
const actionsOf = (text: string) =>
  text.split(' ').map((word) => {
    const key = word.replace(/\W/g, '')
    return { key, label: key, primary: /[A-Z]/.test(key), hidden: word !== key }
  })

const keys = (actions: { key: string }[]) => actions.map(({ key }) => key).join(' ')

// In "a (B) c" the only primary action is hidden, so the row falls back to the first visible ones,
// a and c.
test.each([
  ['a b c d', 'a b', 'c d'],
  ['a B c D E', 'B D', 'a c E'],
  ['a (B) c', 'a c', ''],
  ['(a) (b)', '', ''],
])('of %s the row shows "%s" and the menu "%s"', (actions, row, menu) => {
  const arranged = arrangeActions(actionsOf(actions), 2)
  expect([keys(arranged.buttons), keys(arranged.menu)]).toEqual([row, menu])
})
