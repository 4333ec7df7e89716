/*
 * Plays through choosing specifications as a customer would, from the preselected defaults through
 * toggling to the price and the text. The selections are passed from one call to the next, as each
 * toggle returns a new object. Two sample groups cover the opposite rules: a required single
 * choice and an optional multiple one.
 */
import { expect, test } from 'vitest'
import { defaultSelections, missingSpec, specData, toggleSpecItem, type SpecGroup } from './specs'

const item = (id: number | string, name: string, price_diff: number, is_default = 0) => ({
  id,
  group_id: 1,
  item_name: name,
  price_diff,
  is_default,
})
/**
 * The ids differ only in the last digit and would be the same once turned into numbers. No item is
 * a default, so the group starts unanswered.
 */
const size: SpecGroup = {
  id: 1,
  group_name: '杯型',
  is_required: 1,
  allow_multi: 0,
  items: [item('9007199254740992', '中杯', 0), item('9007199254740993', '大杯', 0.2)],
}
const extras: SpecGroup = {
  id: 2,
  group_name: '加料',
  is_required: 0,
  allow_multi: 1,
  items: [item(21, '珍珠', 2, 1), item(22, '椰果', 1.5, 1), item(23, '少糖', -0.1)],
}
const groups = [size, extras]

test('the choice decides the price and the text, in the order of the menu', () => {
  let chosen = defaultSelections(groups)
  expect(missingSpec(groups, chosen)).toBe(size)
  for (const each of size.items) chosen = toggleSpecItem(chosen, size, each)
  // The extras start empty, as their defaults cost money. The toggles give 21, then 21 and 22,
  // then 22, then 22 and 23, and at last 22, 23, 21. The price is 12.1 + 0.2 + 2 + 1.5 - 0.1 =
  // 15.7.
  for (const place of [0, 1, 0, 2, 0]) chosen = toggleSpecItem(chosen, extras, extras.items[place])
  expect(missingSpec(groups, chosen)).toBeUndefined()
  expect(specData(12.1, groups, chosen)).toMatchObject({
    selections: { 1: ['9007199254740993'], 2: [22, 23, 21] },
    finalPrice: 15.7,
    specText: '杯型: 大杯; 加料: 珍珠、椰果、少糖',
  })
})

test('a choice that takes off more than the dish costs makes it free', () => {
  // 0.05 - 0.1 would be below zero.
  expect(specData(0.05, groups, { 2: [23] }).finalPrice).toBe(0)
})

test('a single choice takes only one of several defaults', () => {
  // Being required, the group may preselect an item with a price, but only the first.
  const single = { ...extras, allow_multi: 0, is_required: 1 }
  expect(defaultSelections([single])).toEqual({ 2: [21] })
  expect(toggleSpecItem({ 2: [21] }, single, single.items[0])).toEqual({ 2: [21] })
})

test('an optional extra is charged only when it was ordered, and can be taken back', () => {
  const single = { ...extras, allow_multi: 0 }
  const free = item(24, '去冰', 0, 1)
  // The priced defaults are passed over, and the free one after them is taken.
  expect(defaultSelections([extras, { ...single, id: 3, items: [...single.items, free] }])).toEqual(
    { 2: [], 3: [24] },
  )
  const ordered = toggleSpecItem({}, single, single.items[0])
  const takenBack = toggleSpecItem(ordered, single, single.items[0])
  expect(specData(10, [single], ordered).finalPrice).toBe(12)
  expect(specData(10, [single], takenBack)).toMatchObject({ finalPrice: 10, specText: null })
})
