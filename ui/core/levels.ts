/*
 * Ties the reading of levels to `useLoad`, with an empty list at first.
 */
import { readLevels } from '@/ui/lib/members/levels'
import { dbQuery } from './database'
import { useLoad } from './loading'

export const useLevels = () => useLoad('加载等级列表失败：', () => readLevels(dbQuery), [])
