/**
 * What people dictate every day, and what they ask for when they edit by voice. The general language model was made
 * from news, which knows few of these turns of phrase.
 */
export const EVERYDAY = `
hi dana thanks for the notes
two things before friday book the room and send the agenda
book the room and send the agenda
thanks alex
to do before the freeze
update the pricing page
send dana the launch checklist
and book the retro
hello everyone and welcome
hello world
hi how are you
hi there i hope you are well
hey are you coming to lunch
good morning i hope you slept well
good morning everyone
good afternoon
good evening
dear anna
dear john thank you for your email
dear sir or madam
thank you very much
thank you so much for your help
thanks for your message
thanks for getting back to me
thanks for letting me know
thank you for your time today
thank you for the invitation
thank you for your patience
sorry for the late reply
i am sorry for the delay
sorry i missed your call
sorry i am running late
i will be there in five minutes
i will be ten minutes late
i am on my way
i am stuck in traffic
see you tomorrow
see you at nine
see you on monday
see you there
talk to you later
have a nice day
have a great weekend
i hope you had a good weekend
how was your weekend
best regards
kind regards
many thanks
best wishes
looking forward to hearing from you
i look forward to seeing you
please let me know what you think
please let me know if you have any questions
let me know if that works for you
does that work for you
that works for me
that sounds good to me
sounds great
i agree with you
i don't think so
i am not sure about that
let me think about it
let me check and get back to you
i will get back to you tomorrow
i will let you know as soon as i can
i will send you the details later today
i will send you the file this afternoon
please send me the report before noon
please send the report to the team
please send me the latest version of the document
could you please send me the invoice
can you send me the link
can you please call me back
call me when you have a moment
please call me as soon as possible
give me a call when you are free
can you help me with this
could you take a look at this
could you review this by the end of the day
please have a look at the attached document
please find the report attached
i have attached the file
did you get my email
did you see my message
i just wanted to follow up on my last email
let's meet at three o'clock
let's meet on tuesday at ten
let's meet on wednesday afternoon
let's meet for coffee tomorrow
let's talk about it tomorrow
let's talk about the new plan
let's schedule a meeting for next week
can we move the meeting to friday
can we move our call to thursday morning
the meeting is at two thirty
the meeting starts at nine o'clock
the meeting was moved to next week
we need to reschedule the meeting
i can't make it today
i can't come to the meeting on monday
i am travelling next week
i am on holiday until the end of the month
i will be out of the office on friday
i am working from home today
are you free this afternoon
are you available on thursday
what time is the meeting
what time does the train leave
what time does the flight arrive
what do you think about this
what are we doing tonight
what is the status of the project
when is the deadline
when can we expect the results
where are you
where should we meet
who is coming to the party
how much does it cost
how long will it take
why don't we start with the first question
the project is on schedule
the project is almost finished
we are making good progress
we finished the first part of the project
we need more time to finish this
we need to talk about the budget
the budget for next year looks good
the budget was approved yesterday
we should ask the customer first
the customer asked for a new quote
our customers love the new design
the presentation went well
the presentation is ready
i am working on the presentation
i finished the presentation yesterday
the deadline is on friday
the release is planned for next month
we will release the new version on monday
we need to fix this bug before the release
there is a bug in the login page
the login page doesn't load
the page takes too long to load
the test failed again
all tests pass now
i pushed the changes this morning
please review my changes
please review the code
this function should return an error
add a comment above this line
add a test for this case
update the documentation
we should write a test for this
restart the server and try again
the server is down
the update fixes the problem
this is a test
this is a test of the microphone
this is a test of dictation
i am dictating this text
i am writing this with my voice
testing one two three
one two three four five
the weather is nice today
it is raining again
it is too cold outside
let's go for a walk
i need to go to the doctor
i have an appointment at the dentist
remind me to call my mother
remind me to buy a present
happy birthday
congratulations on your new job
i am so happy for you
i love you
i miss you
good night
what should we cook for dinner
dinner is ready
we need milk bread eggs and butter
please buy milk and bread on your way home
please buy some coffee and sugar
here is the shopping list
here is the list of things we need
here is what we discussed today
here are the notes from the meeting
here are my ideas for the next step
the next steps are clear
first we need a plan
second we need a budget
third we need more people
there are three things we need to do
there is one more thing
by the way
on the other hand
at the end of the day
in the meantime
as soon as possible
as we discussed on the phone
as you can see
for example
i think we should start now
i think we should wait until tomorrow
i think that is a good idea
i think it would be better to ask first
i would like to order two tickets
i would like to book a table for four people
i would like to cancel my subscription
i would like to change my appointment
i want to learn more about this
i need your help with something
i need a little more time
i have a question about the contract
i have a meeting in ten minutes
i have to leave early today
i don't know yet
i don't have time today
i don't understand the question
do you have time tomorrow
do you have any questions
do you want to join us
would you like to come with us
is everything okay
is there anything else i can do
it was nice to meet you
it was great to see you yesterday
it was a pleasure working with you
that is very kind of you
that is a great idea
that is not what i meant
you are welcome
you are right
no problem
no worries
of course
yes please
yes that is fine
no thank you
maybe next time
the contract is ready to sign
please sign the contract and send it back
the package arrived this morning
the order has been shipped
when will my order arrive
i would like to return this product
please cancel my order
the flight leaves at six in the morning
the train to london was late
the hotel is near the station
can you pick me up at the airport
can you pick up the kids from school
the kids are at school
new line
new paragraph
question mark
full stop
comma
hi dana thanks for the notes
thanks for the notes
two things before friday book the room and send the agenda
book the room and send the agenda
book the room
could you book the room
please book the room for friday
please send the agenda
send the agenda thanks alex
thanks alex
to do before the freeze update the pricing page send dana the launch checklist and book the retro
update the pricing page
send dana the launch checklist and book the retro
book the retro
make it shorter
make it longer
make it more formal
make it less formal
make it more friendly
make it sound more professional
make it sound more natural
make it a list
make it a numbered list
make it warmer
make it warmer and shorter
make it polite
make this shorter
make this more formal
make this more polite
make this sound friendly
make this a bullet list
make this warmer and shorter
make this clearer
make this simpler
please make this more formal
please make it shorter
turn this into a list
turn this into bullet points
turn it into a list
turn this into an email
fix the spelling
fix the spelling and grammar
fix the grammar
correct the mistakes
remove the last sentence
remove the first sentence
delete the last sentence
replace monday with tuesday
change monday to friday
translate this into spanish
translate this to french
write it in upper case
write it in lower case
summarize this
rewrite this
`
