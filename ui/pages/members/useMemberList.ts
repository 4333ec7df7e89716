import { computed, reactive, shallowRef, watch } from 'vue'
import type { Id } from '@/common/id'
import { dbQuery } from '@/ui/core/database'
import { usePagedLoad, watchTyping } from '@/ui/core/loading'
import { createLogger } from '@/ui/core/log'
import { useSelection } from '@/ui/core/selection'
import {
  buildMemberFilter,
  countMembers,
  listMembers,
  type MemberRow,
} from '@/ui/lib/members/memberList'

const log = createLogger('Members')

export function useMemberList() {
  const wanted = reactive({ search: '', levelId: null as Id | null })
  const filter = computed(() => buildMemberFilter(wanted.search, wanted.levelId ?? null))
  const list = usePagedLoad('加载会员失败: ', {
    count: () => countMembers(dbQuery, filter.value),
    rows: (limit, offset) => listMembers(dbQuery, filter.value, limit, offset),
  })
  watch(list.rows, ({ length }) =>
    log.debug('会员列表加载成功，本页', length, '条，共', list.paging.value.total, '个会员'),
  )

  watchTyping(() => [wanted.search, wanted.levelId], list.loadFirstPage)

  // The selection spans pages and searches: ticked rows are kept until they are read again.
  const known = shallowRef<MemberRow[]>([])
  const selection = useSelection(() => known.value)
  watch(list.rows, (rows) => (known.value = [...selection.rows.value, ...rows]))

  return { ...list, wanted, filter, selection }
}
