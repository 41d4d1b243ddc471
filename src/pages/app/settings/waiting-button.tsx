import { t } from '../../../shared/i18n'
import { Button, Spinner } from '../../kit/controls'

/** The person is busy elsewhere; whoever can't wait looks again. */
export const WaitingButton = ({ onPress }: { onPress: () => void }) => (
  <Button small onClick={onPress}>
    <Spinner />
    {t('settings.sources.waiting')}
  </Button>
)
