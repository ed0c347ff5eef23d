import { wordList } from './word-list.ts'

/**
 * Everyday English and the words of people who work with computers. Slips are repaired towards these
 * words, so that a rare word here costs more than a missing one.
 */
export const COMMON_ENGLISH_WORDS: ReadonlySet<string> = wordList(`
  a another about after again all also always am an and any are as at back be because been before being below between both
  but by came can come could day did do does doing done down each even ever every few first for from get give go
  goes going gone got had has have having he her here hers him his how i if in into is it its just know last less
  let like little long look made make many may me might mine more most much must my never new next no not now of
  off old on once one only or other our ours out over own put said same saw say see she should since so some still
  such take than that the their theirs them then there these they thing things think this those through to too two
  under up us use used very want was way we well went were what when where which while who whose why will with
  without would you your yours hello hi hey yeah yes nope maybe ok okay today tomorrow tonight yesterday morning
  afternoon evening week weekend thanks meeting meetings report reports deploy release review reviews docs document
  documents email emails agenda schedule project projects team task tasks client customer manager office plan plans
  planning budget invoice contract proposal feedback status update updates issue issues sprint draft slack zoom
  chrome json https http www com io google gmail notion discord safari firefox youtube github dog cat cup bus map
  hot pot box car bag bed red big bad run sun fun top help money idea ideas worst best better keyboard switch
  commit good great nice cool fine sorry please thank welcome love happy sad home house food water coffee tea lunch
  dinner breakfast book phone music movie game song name time year month hour night people friend family child
  mother father quick brown fox jumps lazy cancelled traveling travelling maths onwards towards ahem colour login
  logout oauth branch branches merge merged typecheck docker kubernetes ubuntu debian linux windows macos mac
  android iphone ipad figma jira postgres redis mysql sqlite mongodb token tokens voice tvos server servers browser
  website web page pages app apps code coding coder build builds test tests testing tester debug debugger error
  errors bug bugs fix fixed script scripts python java javascript typescript react node rust golang kotlin swift
  html css xcode vscode eslint webpack vite electron markdown readme spring django flask rails laravel gradle maven
  nginx apache query second seconds minute minutes actually probably nearly really usually already almost finally
  recently quickly slowly simply exactly suddenly early late soon later often sometimes able absence accept access
  accident account across act action active activity actual add address admit adult advice affair afford age ago
  agree air alarm album alive allow alone along alternative although among amount angle angry animal answer apart
  apartment appear apple apply approach area argue arm army around arrive art article ask asleep attack attempt
  attend attention audience author average avoid awake award aware away baby balance ball bank bar base basic basis
  bath battle beach bear beat beautiful beauty become begin behavior behind believe bell belong benefit beside
  beyond bike bill bird birth bit bite black blame blank blind block blood blow blue board boat body bone border
  born borrow boss bother bottle bottom bowl brain brand brave bread break breath bridge brief bright bring broad
  broken brother brush buy cake call calm camera camp cancel candle capital captain card care career carry case
  cash cause celebrate cell center century certain chain chair challenge chance change character charge charity
  chase cheap cheer cheese chicken chief choice choose church circle citizen city claim class classic clean clear
  clever click climb clock close cloth clothes cloud club coach coast coat cold collect college color combine
  comfort command comment common community company compare compete complain complex computer concept concern
  condition conflict connect consider consist constant contact contain content continue control cook copy corner
  cost cotton count country couple courage course court cousin cover cow crash cream create creative credit crime
  critical cross crowd cry culture curious current curve cut cycle daily damage dance danger dark data date
  daughter dead deal dear death debate debt decade decide decision deep defend degree delay delight deliver demand
  deny depend describe desert design desire desk despite destroy detail develop device dialogue die diet differ
  difference different difficult dig digital direct direction director dirty disagree discover discuss disease dish
  display distance divide doctor dollar door double doubt dozen drama draw dream dress drink drive drop dry due
  dust duty eager ear earn earth ease east easy eat economy edge edit education effect effort egg eight either
  electric element eleven else emotion employ empty enable end enemy energy engine engineer english enjoy enough
  ensure enter entire entry equal escape especially essential establish event evidence evil exact exam example
  excellent except exchange exciting excuse exercise exist exit expand expect expensive experience expert explain
  explore express extend extra eye face fact factor fail failure fair faith fall false familiar famous fan far farm
  fashion fast fat fate fault favor fear feature feed feel feeling fellow female fence field fight figure file fill
  film final finance find finger finish fire firm fish fit five flag flat flight float floor flow flower fly focus
  fold follow fool foot force foreign forest forever forget forgive form former forward found four frame free
  freedom fresh friday friendly front fruit fuel full function fund further future gain garden gas gate gather
  general gentle gift girl glass global goal gold government grade grand grant grass gray green greet ground group
  grow growth guard guess guest guide guilty guy habit hair half hall hand handle hang happen hard hat hate head
  health hear heart heat heavy height hero hide high hill hire history hit hold holiday honest honor horse hospital
  hotel huge human hundred hurry hurt husband ice image imagine impact important improve include income increase
  indeed industry inform information inside install instead interest internet introduce invite island item jacket
  job join joke journey judge juice jump keep key kick kid kill kind king kiss kitchen knee knife knock knowledge
  lack lady lake land language large laugh launch law lead leader learn leave left leg lesson letter level library
  lie life lift light limit line link list listen live local location lock lonely lose loss lost lot loud low luck
  machine magic mail main maintain major male man manage march mark market marry match material matter meal mean
  measure meat media medical member memory mention message metal method middle mile milk million mind minor miss
  mistake mix mobile mode model modern moment monday monthly mood moon mountain mouse mouth move movement narrow
  nation natural nature near necessary neck need negative neighbor neither nerve network news noise none normal
  north nose note notice number object observe obtain obvious occur ocean offer officer oil open operate opinion
  opportunity option orange order ordinary organize original others ought outside owner pack pain paint pair paper
  parent park part particular partner party pass past path patient pattern pause pay peace pen percent perfect
  perform perhaps period permit person personal photo phrase physical pick picture piece pilot pink place plane
  plant plate play player pleasure plenty plus pocket poem point police policy polite poor popular position
  positive possible post potential pound power practice prefer prepare present president press pressure pretty
  prevent price pride primary print private prize problem process produce product profit program progress protect
  proud prove provide public pull purpose push quality quarter queen question quiet quit quite race radio rain
  raise range rate rather reach read ready real reality reason receive recent recognize record reduce refer reflect
  refuse regard region regular reject relate relax remain remember remind remove rent repair repeat reply represent
  request research respect respond rest restaurant result return reveal rich ride right ring rise risk river road
  rock role roll roof room root round row rule running rush safe safety sale salt sand save scale scene school
  science screen sea search season seat secret section security seem select sell send sense sentence separate
  series serious serve set settle seven several shake shape share sharp ship shirt shoe shop short shot shout show
  shut sick side sign signal silence silver similar simple sing single sister sit site situation six size skill
  skin sky sleep slice slide slow small smart smell smile smoke smooth snow social society soft software solid
  solution solve somebody son sort soul sound source south space speak special speech speed spell spend spirit
  split sport spot spread square stage stand standard star start state station stay steal step stick stock stone
  stop store storm story straight strange street strength stress strike strong structure student study stuff style
  subject succeed success suggest suit summer sunday support suppose sure surface surprise sweet swim system table
  tail talent talk tall taste tax teach teacher tear technology television tell ten term text theory thick thin
  third thirty thousand three throw thursday ticket tie tight tiny tired title together tone tongue tool tooth
  total touch tour toward tower town toy track trade traffic train training travel treat tree trial trick trip
  trouble truck true trust truth try tuesday turn twelve twenty twice type ugly uncle understand union unit unite
  universe university unless until upset usual valley value variety various version victory video view village
  visit visual wait wake walk wall war warm wash waste watch wave weak wear weather wedding wednesday weight west
  wet wheel white whole wide wife wild win wind window wine winter wise wish woman wonder wood word work working
  world worry worth write writer writing wrong yard yellow yet young zero myself yourself himself herself itself
  ourselves yourselves themselves anybody anyone anything anyway anywhere everybody everyone everything everytime
  everywhere someone something somehow somewhere nobody nothing nowhere therefore nevertheless however moreover
  otherwise meanwhile whenever wherever whatever whether upon throughout within against during besides according
  hence thus via unlike online offline deadline pipeline upload download workflow framework database username
  password shortcut checkout dropdown frontend backend keystroke hotkey clipboard onboarding screenshot notebook
  laptop desktop dashboard timeline headline guideline baseline endpoint checkpoint breakpoint timestamp timeout
  runtime downtime lifetime filename hostname codebase homepage webpage webhook hardware firmware middleware
  malware popup startup setup signup checklist playlist whitelist blacklist background foreground fallback rollback
  playback callback layout output input payload overload reload plugin addon toolbar sidebar navbar scrollbar
  taskbar toolkit wildcard placeholder tooltip tutorial newsletter podcast smartphone touchscreen fullscreen
  widescreen storyboard whiteboard spreadsheet worksheet stylesheet button menu warning column retry undo redo
  backspace ctrl esc shift alt paste delete insert underline bold italic font cursor scroll drag icon tab checkbox
  slider modal header footer margin padding align default settings preferences preview confirm submit reset toggle
  filter vim tmux git npm grep curl chmod mkdir cargo pytest winget brew sudo bash zsh ssh yarn pnpm npx pip ls cd
  sed awk tar zip unzip wget ping htop nano emacs cmake gcc clang podman helm terraform ansible systemctl systemd init
  journalctl apt dpkg yum pacman const async await enum struct impl def elif null readonly typeof instanceof
  undefined boolean integer extends pwd whoami alias
`)

/** More words on which regular forms are built. */
export const EXTENDED_ENGLISH_STEMS: ReadonlySet<string> = wordList(`
  string strings agent agents subagent subagents prompt prompts context contexts session sessions stream streaming
  vector vectors graph graphs node nodes edge edges index indexed indexing rerank ranking score scores weight
  weights metric metrics latency throughput memory cache cached buffer queue worker workers atomic batch chunk
  chunks embed embedding embeddings inference dataset datasets benchmark benchmarks eval evaluate evaluation verify
  verified validate validation schema schemas migration migrations cursor caret selection overlay modal dialog
  toast banner widget panel route routes router routing hook hooks store stores slice props handler handlers
  listener listeners channel channels bridge adapter service services controller provider repository factory
  singleton instance module modules package packages bundle bundler version versions patch minor major rebase stash
  staging canary hotfix bugfix refactor cleanup format linter interface interfaces generic generics tuple array
  object boolean symbol closure promise callback awesome amazing perfect wonderful terrible horrible strange funny
  crazy busy tired hungry excited nervous worried confused surprised interested bored annoyed upset glad proud
  afraid scared careful useful helpful powerful comfortable impossible separate obvious accurate correct valid
  regular formal visible stable healthy lucky usual expected connect connection suggest suggestion complete
  completion replace replacement require requirement assign assignment implement implementation configure
  configuration optimize optimization personalize personalization normalize custom customize summarize synchronize
  localhost namespace changelog roadmap livestream subfolder standup todo
`)

export const COMMON_TECH_ACRONYMS: ReadonlySet<string> = wordList(`
  pdf api url uri gui cli sdk ide llm stt tts gpu cpu ram ssd usb jwt sql css html json yaml rest http https ssh
  ssl tls dns tcp udp aws gcp ios apk exe dll zip png jpg gif svg mp3 mp4 csv xml dom orm mvc mvp poc kpi roi b2b
  b2c saas paas iaas cicd pr mr qa qc hr ir ui ux db id ip os ai ml dl nlp rag mcp sso mfa otp cors csrf xss cdn
  vpc iam ecs eks rds pc tv cms crm erp sns rls vad pwa spa msa ssr csr eu tm rn tl
`)
