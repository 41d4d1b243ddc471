/*
 * Answers a page about permissions from what the keeper holds. A request reaches the keeper only
 * under a known name, and anything else gets the current state back.
 */
import { PERMISSION_NAMES } from '../../shared/records/permissions'
import type { PermissionKeeper } from '../helper/permissions'
import type { Answers } from './answer'

export interface PermissionChannelDeps {
  permissions: PermissionKeeper
}

export const permissionAnswers = ({ permissions }: PermissionChannelDeps) =>
  ({
    permissionsGet: () => permissions.current,
    permissionsRequest(_asker, wanted) {
      const name = PERMISSION_NAMES.find((it) => it === wanted)
      return name ? permissions.request(name) : permissions.current
    },
  }) satisfies Answers
