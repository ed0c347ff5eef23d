import { wordList } from './word-list.ts'

/** People, places, firms and months, which dictionaries leave out. */
export const PROPER_NAMES: ReadonlySet<string> = wordList(`
  aaron adam adrian africa africans airbnb alabama alan alaskan albert alejandro alex alexander alexandra alfred alice
  alicia alison allah allen altman amanda amelia america american americans amy anderson andrea andreas andrew andy
  angela angeles angelina anita ann anna anne annie anthony anthropic antigua antonio april arabia arabic argentina
  ariel arizona armando arthur ashley asia asian auckland audrey augustus austin australia australian austria barbara
  barclay barry beatrice beijing belarus belgium ben benjamin bennett berlin bernard beth betty bible boston bradley
  brandon brazil brenda brent brian britain british bruce bryan buddha bulgaria busan caleb california callahan calvin
  cameron campbell canada canadian carl carla carlos carolina caroline carolyn catalan catherine cathy chad chanel
  chang charles charley charlotte chatgpt cheney chicago chile chinese chloe chris christ christi christians christina
  christine christmas christopher cindy citibank citigroup claire clancy clark claude claudia colin collins colombia
  colorado connor copenhagen craig croatia cuba curtis cynthia cyrus czech dallas dan daniel danielle danish danny
  darren dave david davis deborah debra december denmark dennis derek diana diane diego disney disneyland dominic
  donald donna dorothy doug douglas dubai dublin dudley durham dutch dylan ed eddie edgar edinburgh edward edwards
  edwin egypt eileen einstein elaine eleanor elena eli elijah elizabeth ella ellen ellie emily emma england enrico
  eric erica erik erin ernest ethan ethereum eugene europe european europeans eva evan evans evelyn facebook fargo
  february felix finland finnish fiona fitch fitzpatrick florida france frances francis francisco frankfurt fred
  frederick gabriel gangnam garcia gary gavin gemini geoff george georgia gerald german germany gina gladys glenn
  gloria gonzalez gordon gotham graham greece greek greenwich greg gregory hannah harold harvey hawaii heidi helen
  henry hernandez herschel hershey hollywood hong houston howard hubspot hugh hughes hungarian hungary hyundai ian ibm
  iceland incheon india indian indonesia indy instagram intel iran iraq ireland irene irish isaac isabel isabella
  israel italian italy ivan jackie jackson jacob jake james jamie jane janet janice january japanese jason jean jeff
  jeffrey jennifer jenny jeremy jerry jersey jerusalem jesse jessica jesus jewish jill jim joan joanna joe joel
  johnson jon jonathan jones jordan joseph joshua joyce juan judith judy julia julian julie july june justin karen
  karl kate katherine kathleen kathryn kathy katie keith kelly kenneth kenya kevin kim kimberly kong korea korean
  koreans kyle larry latin laura lauren laurie lawrence leah leo leon leonard leslie lewis liam linda linkedin linus
  lisa liz logan london lopez lori louis louise lucas lucy luis luke lydia lynn madrid maggie malaysia manchester
  mandy manhattan marc marcus margaret marie marilyn mario marion marissa martha martinez marvin mary maryland
  massachusetts matthew maurice max megan melanie melbourne melissa mexican mexico miami michael michelle michigan
  miguel milan minnesota mitchell molly monica morgan morris moscow munich murphy muslim muslims nancy naomi nasa
  natalie nathan neil nelson netflix netherlands newton nicholas nicole nigeria nina noah nora norman norway norwegian
  november nvidia october ohio oliver olivia openai oregon oscar owen pakistan pamela paris patricia patrick patterson
  paul paula paypal pedro peggy pennsylvania perez peru peterson phil philadelphia philip philippines phillip phillips
  poland portugal portuguese prague qatar quran rachel ralph raymond rebecca reddit richard rico robert roberta
  roberts robinson rodney rodrigo rodriguez romania rome ron ronald rory rosa ross rothschild roxy roy rudy russell
  russia russian russians ruth rutledge ryan salesforce sam samantha samsung samuel san sanchez sandra sara sarah
  saturday saudi scotland scott scottish sean seattle sebastian seoul september serbia sergio seth shakespeare shane
  shanghai shannon sharon shawn sheridan sherman shetland shirley shrek sidney siemens simmons simon singapore sofia
  sophia sophie spain spanish spotify stacy stan stanley starbucks stella stephanie stephen steve steven stewart
  stockholm stuart susan suzanne sven sweden swedish swiss switzerland sydney sylvia syrian syrians taiwan tara taylor
  tennessee teresa tesla texas thai thailand thomas thompson tiffany tiktok tim timothy tina todd tokyo tommy
  toni torah toronto tory toto toyota tracy travis trevor turkish turks tyler uber ukraine valerie vancouver vanessa
  veronica vicki victoria vienna vietnam vietnamese vincent virginia vivian walmart walter wanda warwick washington
  watson wayne wendy wesley whatsapp wikipedia william williams willie wilson wisconsin xavier york yvonne zachary zoe
  zurich
`)
