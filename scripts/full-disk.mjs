// Whatever is started, built or fetched may need more room than there is: that takes a sentence, and no place in the code.
process.on('uncaughtException', (error) => {
  if (error.code !== 'ENOSPC' && !/no space left on device/i.test(error.message)) throw error
  console.error('The disk is full. Make some room, then start again.')
  process.exit(1)
})
