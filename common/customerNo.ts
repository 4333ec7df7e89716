/** The letters that pickup numbers begin with while the store has set no others. */
export const customerNoPrefixes = { walk_in: 'A', member: 'M', reservation: 'D' }
export type CustomerType = keyof typeof customerNoPrefixes
