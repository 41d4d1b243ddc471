/*
 * Draws a workspace's picture as a rounded avatar and words its member count, where 0 and 1 both
 * read as only you.
 */
import { t } from '../../../shared/i18n'
import type { Photo } from '../../../shared/records/account'
import { Avatar } from '../../kit/avatar'

interface Props extends Partial<Photo> {
  name: string
  size?: number
}

export const WorkspaceTile = ({ size = 20, ...rest }: Props) => (
  <Avatar size={size} shape="rounded" {...rest} />
)

export const memberCountText = (count: number): string =>
  count > 1 ? t('library.members.count', { count }) : t('library.members.onlyYou')
