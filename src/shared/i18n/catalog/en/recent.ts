/**
 * Holds a few English texts from several namespaces; the name in braces is a placeholder that
 * translations must keep.
 */
export default {
  'listen.voice.deviceVoice': 'this computer’s {language} voice',
  'main.listen.noDeviceVoice': 'This computer has no voice for this language.',
  'settings.notifications.autoStart.sub':
    'For calendar meetings you join. The recording pill shows the whole time, and Stop ends it.',
  'settings.notifications.autoStart.title': 'Start notes automatically',
} as const
