import { getAutoLaunch, getAutoLaunchInfo, setAutoLaunch } from '@/host/autoLaunch'

export const autoLaunchHandlers = {
  'auto-launch:get': getAutoLaunch,
  'auto-launch:info': getAutoLaunchInfo,
  'auto-launch:set': setAutoLaunch,
}
